create table rn_history_visits (
  id bigint not null generated always as identity primary key,
  distributor_id uuid not null references distributors,
  territory_code text,
  territory_id uuid,
  dealer_name text not null,
  account_id uuid,
  visit_date date not null,
  units numeric,
  cost numeric,
  cost_incentive numeric,
  foreign key (distributor_id, account_id) references accounts(distributor_id, id) on delete set null (account_id),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete set null (territory_id)
);
call private.guard_figures('rn_history_visits');
alter table rn_history_visits enable row level security;

create policy reads on rn_history_visits for select using (distributor_id = (select private.my_distributor()) and (
      (select private.is_admin() or rn_can('report_all_territories'))
      or territory_id = any ((select private.my_territories())::uuid[]) or account_id in (select * from private.my_accounts())));
create policy prices on rn_history_visits as restrictive for select using ((select private.sees_prices()));

create index on rn_history_visits (territory_code, dealer_name, visit_date);
create index on rn_history_visits (account_id, visit_date);
create index on rn_history_visits (territory_id, visit_date);
create index on rn_history_visits (distributor_id, visit_date);
create index on rn_history_visits (dealer_name, visit_date);

create or replace trigger rn_history_visits_05_id before update of id on rn_history_visits for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger that has a store's `private.purchase_years` added up anew when its history of earlier years changes: the store's documents count from the
-- day after its last call there.
create trigger rn_history_visits_31_added after insert on rn_history_visits referencing new table as touched execute function private.calls_moved();
create trigger rn_history_visits_31_gone after delete on rn_history_visits referencing old table as touched execute function private.calls_moved();
create trigger rn_history_visits_31_is after update on rn_history_visits referencing new table as touched execute function private.calls_moved();
create trigger rn_history_visits_31_was after update on rn_history_visits referencing old table as touched execute function private.calls_moved();
