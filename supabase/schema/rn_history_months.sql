create table rn_history_months (
  id bigint not null generated always as identity primary key,
  distributor_id uuid not null references distributors,
  territory_code text,
  territory_id uuid,
  dealer_name text not null,
  account_id uuid,
  year integer not null,
  month integer not null check (month >= 1 and month <= 12),
  visits numeric,
  units numeric,
  cost numeric,
  cost_incentive numeric,
  segment text check (segment in ('dealership', 'independent')),
  manufacturer text,
  dealer_group text,
  unique nulls not distinct (distributor_id, territory_code, dealer_name, year, month),
  foreign key (distributor_id, account_id) references accounts(distributor_id, id) on delete set null (account_id),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete set null (territory_id)
);
call private.guard_figures('rn_history_months');
alter table rn_history_months enable row level security;

create policy reads on rn_history_months for select using (distributor_id = (select private.my_distributor()) and (
      (select private.is_admin() or rn_can('report_all_territories'))
      or territory_id = any ((select private.my_territories())::uuid[]) or account_id in (select * from private.my_accounts())));
create policy prices on rn_history_months as restrictive for select using ((select private.sees_prices()));

create index on rn_history_months (account_id);
create index on rn_history_months (territory_id);

create or replace trigger rn_history_months_05_id before update of id on rn_history_months for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger that raises the version of a distributor's history (`rn_history_loads`), so that devices read the history again.
create trigger rn_history_months_30_added after insert on rn_history_months referencing new table as touched
  execute function private.history_moved();
create trigger rn_history_months_30_changed after update on rn_history_months referencing new table as touched
  execute function private.history_moved();
create trigger rn_history_months_30_gone after delete on rn_history_months referencing old table as touched
  execute function private.history_moved();

-- Trigger that has a store's `private.purchase_years` added up anew when its history of earlier years changes: the store's documents count from the
-- day after its last call there.
create trigger rn_history_months_31_added after insert on rn_history_months referencing new table as touched execute function private.calls_moved();
create trigger rn_history_months_31_gone after delete on rn_history_months referencing old table as touched execute function private.calls_moved();
create trigger rn_history_months_31_is after update on rn_history_months referencing new table as touched execute function private.calls_moved();
create trigger rn_history_months_31_was after update on rn_history_months referencing old table as touched execute function private.calls_moved();
