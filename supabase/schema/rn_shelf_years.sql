-- What each store's shelf sold and got in a calendar year, by the spelling of each part. Only what lies between two counts is known to have
-- sold; with fewer both are null. Kept, because a distributor's year is half a million lines.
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
