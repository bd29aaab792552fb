-- One planned call on a store. `rule_date` is the day of the store's series that it stands for, null when it was placed by hand.
create table rn_planned_calls (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  account_id uuid not null references accounts on delete cascade,
  planned_on date not null,
  rule_date date,
  pinned boolean not null default false,
  status text not null default 'planned' check (status in ('planned', 'done', 'skipped')),
  visit_id uuid,
  sort integer not null default 0,
  created_by uuid,
  updated_at timestamptz,
  unique (account_id, planned_on),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade,
  foreign key (distributor_id, visit_id) references rn_visits(distributor_id, id) on delete set null (visit_id)
);
call private.guard_figures('rn_planned_calls');

-- By the territory or by the store: calls of the past stay on the calendar that made them when a store moves on.
alter table rn_planned_calls enable row level security;

create policy reach on rn_planned_calls
  using (distributor_id = (select private.my_distributor())
    and (territory_id = any ((select private.worked_territories())::uuid[]) or account_id in (select * from private.worked_accounts())))
  with check (private.check(distributor_id = (select private.my_distributor()) and private.is_our_store(account_id)
    and (territory_id = any ((select private.worked_territories())::uuid[]) or account_id in (select * from private.worked_accounts())),
    'This calendar is outside your reach.'));

-- A call is planned by who works the store: its day is taken then.
create policy own_stores on rn_planned_calls as restrictive for insert with check (private.check(
  territory_id = any ((select private.worked_territories())::uuid[]) and account_id in (select * from private.worked_accounts()),
  'This calendar is outside your reach.'));

create index on rn_planned_calls (territory_id, planned_on);
create index on rn_planned_calls (visit_id);
create index on rn_planned_calls (account_id) where status = 'planned';

create or replace trigger rn_planned_calls_05_id before update of id on rn_planned_calls for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_planned_calls_10_guard before insert or update on rn_planned_calls
  for each row when (private.from_page()) execute function private.guard_planned_call();

-- A visit that is discarded has made no call: it is due as before, unless there was another visit before the store's next one. One that was merged
-- into another has made it together with that.
create trigger rn_planned_calls_20_reopen before update of visit_id on rn_planned_calls for each row
  when (old.visit_id is not null and new.visit_id is null and new.status = 'done') execute function private.reopen_planned_call();

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create trigger rn_planned_calls_10_login after insert or update on rn_planned_calls
  for each row execute function private.own_login('created_by');
