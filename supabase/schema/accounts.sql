-- The stores. A retired one (`archived_at`) is off the route, but can still be read, and counts in reports.
create table accounts (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  name text not null check (name ~ '\S'),
  territory_id uuid,
  group_id uuid,
  archived_at timestamptz,
  archived_by uuid,
  unique (distributor_id, id),
  foreign key (distributor_id, group_id) references account_groups(distributor_id, id) on delete set null (group_id),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete restrict
);
call private.guard_figures('accounts');
alter table accounts enable row level security;

-- This rule asks for the row's own territory, and not for `private.worked_accounts`. When an insert returns its new row, the rule is checked before a
-- function could find that row.
create policy reads on accounts for select using (distributor_id = (select private.my_distributor()) and (
  territory_id = any ((select private.worked_territories())::uuid[])
  or (select private.is_admin() or private.my_role() = 'warehouse_manager')
  or id in (select * from private.own_accounts())));
create policy adds on accounts for insert with check (private.check(private.may_add_store(distributor_id, territory_id),
  'You can only add accounts on your own territories.'));
create policy changes on accounts for update
  using (distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) and territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) and territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])),
    'That territory is outside your reach.'));
create policy removes on accounts for delete using (distributor_id = (select private.administered()));

create unique index accounts_name_uniq on accounts (distributor_id, norm_account_name(name));
create index on accounts (distributor_id, territory_id);
create index on accounts (group_id);

create or replace trigger rn_accounts_05_id before update of id on accounts for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_accounts_10_busy before delete on accounts for each row execute function private.keep_busy_account();

-- Trigger that decides what a page may change about a store. Reps may rename their stores. Only admins may move a store to another territory, retire
-- it or restore it.
create trigger rn_accounts_10_columns before insert or update on accounts
  for each row when (private.from_page()) execute function private.guard_account();

-- Trigger that refuses a name which another store of the distributor has, with a sentence for the person. The unique index would refuse it, too, but
-- in Postgres's words.
-- A new store whose id is on file already passes, so that the primary key refuses it: by that, the page learns that its first try was saved.
-- For a page, the trigger only runs if the login may add a store on this territory. Otherwise people could find out the names of other stores by
-- trying.
create trigger rn_accounts_11_name before insert or update of name on accounts for each row
  when (not private.from_page() or private.may_add_store(new.distributor_id, new.territory_id)) execute function private.refuse_taken_name();

-- Trigger that takes a store's history along when the store goes to another territory. If only the store's name changes, the trigger still writes
-- the rows of its history, as they were. This raises the history's version, so that devices read `rn_history_bundle` again, which has the name.
create trigger accounts_60_history after update of name, territory_id on accounts for each row
  when ((old.name, old.territory_id) is distinct from (new.name, new.territory_id)) execute function private.carry_history();

-- Trigger that moves the planned calls of a store, from today's on, to its new territory. While a store is on no territory, its calls stay with the
-- last one, and move when it gets a new one.
create trigger rn_accounts_30_calls after update of territory_id on accounts
  for each row when (new.territory_id is not null and new.territory_id is distinct from old.territory_id)
  execute function private.move_planned_calls();

-- Trigger that refuses a new store with the id of a deleted one, if that has left machines or their paper. These outlive a store, and only the office
-- can read them then. If a new store had that id, others could, too.
create trigger rn_accounts_30_deleted after insert on accounts for each row execute function private.refuse_deleted_store();

-- Trigger that deletes the unsigned agreements and receipts of a store that was deleted, if they have no machines. No foreign key can do that,
-- because signed ones outlive the store.
create trigger rn_accounts_30_paper after delete on accounts for each row execute function private.drop_empty_paper();

-- When a store moves to another territory, what its old territory has turned in stays on that territory's check-in sheets. The store takes the rest
-- along, onto open sheets: its new territory may have turned in the same weeks already.
-- The store takes along what is filed under the first three days of its old territory's first period, too. Usually such days belong to
-- the sheet of the week before, but here there is none.
-- Cash that stands on a sheet of the old territory stays there, even while that sheet is open again: the rep who has handed it out gets it
-- back there.
create trigger rn_accounts_30_sheet after update of territory_id on accounts
  for each row when (new.territory_id is distinct from old.territory_id) execute function private.take_sheet_along();
