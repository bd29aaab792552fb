-- Settings that a store makes itself. They aren't in `rn_account_settings`, because any figure there marks the store as set up.
create table rn_shop_settings (
  account_id uuid not null references accounts on delete cascade primary key,
  distributor_id uuid not null references distributors,
  labor_cost numeric check (labor_cost >= 0),
  updated_by uuid,
  updated_at timestamptz not null default now()
);
call private.guard_figures('rn_shop_settings');
alter table rn_shop_settings enable row level security;
