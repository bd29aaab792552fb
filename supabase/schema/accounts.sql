-- A store. A retired one stays readable and goes on counting.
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

-- Judged by the row's own columns: an insert that asks its row back is tested before any function could find the new row.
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

-- What a page may change. Reps rename their stores; where a store stands is the distributor's business.
create trigger rn_accounts_10_columns before insert or update on accounts
  for each row when (private.from_page()) execute function private.guard_account();

-- Says in words what the unique index refuses. An insert whose id is on file is left to the primary key: the page learns from that
-- refusal that its first try landed. Nobody learns of a store by trying names where the row rules would refuse the row.
create trigger rn_accounts_11_name before insert or update of name on accounts for each row
  when (not private.from_page() or private.may_add_store(new.distributor_id, new.territory_id)) execute function private.refuse_taken_name();

-- A store takes its history along to another territory. What it is called by now the bundle says, whose version this raises, too.
create trigger accounts_60_history after update of name, territory_id on accounts for each row
  when ((old.name, old.territory_id) is distinct from (new.name, new.territory_id)) execute function private.carry_history();

-- The plan moves along with the store, from today on; one that is on no territory for a while finds it again with the next.
create trigger rn_accounts_30_calls after update of territory_id on accounts
  for each row when (new.territory_id is not null and new.territory_id is distinct from old.territory_id)
  execute function private.move_planned_calls();

-- What outlives a store is read by the office alone. It would open to whoever makes another store with its id.
create trigger rn_accounts_30_deleted after insert on accounts for each row execute function private.refuse_deleted_store();

-- Paper for machines has no key to its store, because what is signed outlives it.
create trigger rn_accounts_30_paper after delete on accounts for each row execute function private.drop_empty_paper();

-- A store that moves leaves what its territory has turned in, and takes the rest along: its new one may have turned these weeks in already.
-- From the first three days of a territory's first period, too: no sheet before that one has what is filed there.
-- Cash stays with whoever laid it out.
create trigger rn_accounts_30_sheet after update of territory_id on accounts
  for each row when (new.territory_id is distinct from old.territory_id) execute function private.take_sheet_along();
