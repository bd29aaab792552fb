-- How many calls and documents a store has, by kind and status. Triggers keep these numbers, because lists and the home page would otherwise go
-- through the calls and documents of five years. There may be several rows for one kind and status: only their sum is right.
-- `kind` is `visit`, or the kind of the documents. `is_ordered`: whether the documents were ever sent to the warehouse. By this, the row rules let
-- people count what they may read.
create table rn_account_tallies (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  kind text not null,
  status text not null,
  is_ordered boolean not null,
  n integer not null
);
call private.guard_figures('rn_account_tallies');
alter table rn_account_tallies enable row level security;

create policy reads on rn_account_tallies for select using (distributor_id = (select private.my_distributor()) and case (select private.reach())
  when 'every store' then true
  when 'stores' then account_id in (select * from private.worked_accounts())
  when 'own stores' then status = 'signed' and account_id in (select * from private.own_accounts())
  else is_ordered and (select private.makes_deliveries()) end);

create index on rn_account_tallies (account_id, kind, status, is_ordered);

create or replace trigger rn_account_tallies_05_id before update of id on rn_account_tallies for each row when (new.id <> old.id) execute function private.keep_id();
