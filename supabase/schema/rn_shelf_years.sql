-- How many units of each part sold at a store in a calendar year (`sold`), and how many were put on its shelf (`restocked`), for each spelling of the
-- part. Both are known only from the year's first count to its last one, and are null if there were fewer than two counts. The sums are kept, because
-- a distributor's year is half a million lines.
create table rn_shelf_years (
  account_id uuid not null,
  year integer not null,
  part_no text not null,
  distributor_id uuid not null references distributors,
  sold numeric,
  restocked numeric,
  primary key (account_id, year, part_no)
);
alter table rn_shelf_years enable row level security;

create policy reads on rn_shelf_years for select using (distributor_id = (select private.my_distributor())
  and ((select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts())));

create index on rn_shelf_years (distributor_id, year);
