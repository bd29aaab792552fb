-- Planned calls at stores. `rule_date`: the day of the store's series of repeating calls that this call stands for, wherever it was moved since; null
-- for a single call. `pinned`: somebody has put the call on its day by hand, so it stays even if the series wants none there.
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

-- A login reaches planned calls by territory or by store, because a store that moves leaves its past calls on the old territory's calendar.
alter table rn_planned_calls enable row level security;

create policy reach on rn_planned_calls
  using (distributor_id = (select private.my_distributor())
    and (territory_id = any ((select private.worked_territories())::uuid[]) or account_id in (select * from private.worked_accounts())))
  with check (private.check(distributor_id = (select private.my_distributor()) and private.is_our_store(account_id)
    and (territory_id = any ((select private.worked_territories())::uuid[]) or account_id in (select * from private.worked_accounts())),
    'This calendar is outside your reach.'));

-- Only people who work at a store plan calls there: a store can have only one planned call a day, so each new one takes its day.
create policy own_stores on rn_planned_calls as restrictive for insert with check (private.check(
  territory_id = any ((select private.worked_territories())::uuid[]) and account_id in (select * from private.worked_accounts()),
  'This calendar is outside your reach.'));

create index on rn_planned_calls (territory_id, planned_on);
create index on rn_planned_calls (visit_id);
create index on rn_planned_calls (account_id) where status = 'planned';

create or replace trigger rn_planned_calls_05_id before update of id on rn_planned_calls for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for planned calls that a page writes: the login has to work the store, and the visit that made a call has to be one to the same store.
create trigger rn_planned_calls_10_guard before insert or update on rn_planned_calls
  for each row when (private.from_page()) execute function private.guard_planned_call();

-- When a visit is deleted, the planned call that it had marked as done is due again, unless another visit counts for it: the one that the deleted
-- visit was merged into, or one that was made on the planned day or later, but before the store's next planned call.
create trigger rn_planned_calls_20_reopen before update of visit_id on rn_planned_calls for each row
  when (old.visit_id is not null and new.visit_id is null and new.status = 'done') execute function private.reopen_planned_call();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_planned_calls_10_login after insert or update on rn_planned_calls
  for each row execute function private.own_login('created_by');
