-- How each line of a store's shelf was priced, from `effective_from` until the line's next row. The rows stay when a part is taken off the shelf, so
-- what it sold before keeps its price.
create table rn_line_prices (
  account_id uuid not null references accounts on delete cascade,
  part_no text not null,
  effective_from date not null,
  distributor_id uuid not null references distributors,
  written_on date not null,
  product_id uuid,
  size_gallons numeric,
  qts_per_service numeric,
  advisor_incentive numeric,
  tech_incentive numeric,
  alt_incentive numeric,
  container_incentive numeric,
  additional_parts numeric,
  retail_price numeric,
  markup numeric,
  labor_rate numeric,
  labor_time numeric,
  labor_price numeric,
  price_list_id uuid,
  account_labor_rate numeric,
  account_markup numeric,
  primary key (account_id, part_no, effective_from)
);
call private.guard_figures('rn_line_prices');
alter table rn_line_prices enable row level security;
