-- The calendar of a territory: the calls planned on its stores, and notes on its days.

-- Planned calls at stores. `rule_date`: the day of the store's series of repeating calls that this call stands for, wherever it was moved since; null
-- for a single call. `pinned`: somebody has put the call on its day by hand, so it stays even if the series wants none there.
create table rn_planned_calls (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  account_id uuid not null references accounts on delete cascade,
  planned_on date not null,
  rule_date date,
  pinned boolean not null default false,
  status text not null default 'planned' check (status in ('planned', 'done', 'skipped')),
  visit_id uuid references rn_visits on delete set null,
  sort integer not null default 0,
  created_by uuid,
  updated_at timestamptz,
  unique (account_id, planned_on)
);
create index on rn_planned_calls (territory_id, planned_on);
create index on rn_planned_calls (visit_id);
create index on rn_planned_calls (account_id) where status = 'planned';

create function private.is_our_store(store uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from accounts where id = store and distributor_id = private.my_distributor());
end $$;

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

-- Guards what pages write to planned calls. People can plan calls only at stores where they may work. A planned call stays with its store.
create function private.guard_planned_call() returns trigger language plpgsql as $$
begin
  -- If the store is just being moved, this waits, and then takes the new territory. The move takes along only calls that were planned before it.
  if tg_op = 'INSERT' then
    perform private.enter_store(new.account_id);
    perform private.check(new.account_id = private.this_store(), 'This calendar is outside your reach.');
    new.territory_id := coalesce((select territory_id from accounts where id = new.account_id), new.territory_id);
  end if;
  perform private.check(tg_op = 'INSERT' or new.account_id = old.account_id
    and (new.territory_id = old.territory_id or new.territory_id = any (private.worked_territories())),
    'This calendar is outside your reach.');
  perform private.check(new.visit_id is not distinct from old.visit_id
    or new.visit_id is null or exists (select from rn_visits where id = new.visit_id and account_id = new.account_id),
    'That visit was made to another store.');
  return new;
end $$;
create trigger rn_planned_calls_10_guard before insert or update on rn_planned_calls
  for each row when (private.from_page()) execute function private.guard_planned_call();
create trigger rn_planned_calls_10_login after insert or update on rn_planned_calls
  for each row execute function private.own_login('created_by');

-- A visit marks the planned call of its day as done or, if there is none, the last one before. A visit that was opened for goods that came in does so
-- only once somebody has worked on it (`visited_by`). If a visit's day or store is corrected, the call that it had marked is due again.
create function private.make_planned_call() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  made constant uuid := (
    select id from rn_planned_calls
    where account_id = new.account_id and status <> 'skipped' and planned_on <= new.visit_date order by planned_on desc limit 1);
begin
  if tg_op = 'UPDATE' and (old.visit_date, old.account_id) <> (new.visit_date, new.account_id) then
    update rn_planned_calls set status = 'planned', visit_id = null, updated_at = now() where visit_id = new.id and id is distinct from made;
  end if;
  update rn_planned_calls set status = 'done', visit_id = new.id, updated_at = now()
  where status = 'planned' and not exists (select from rn_planned_calls where visit_id = new.id) and id = made;
  return null;
end $$;
create trigger rn_visits_47_planned after insert or update of visit_date, account_id, visited_by on rn_visits for each row
  when (new.visited_by is not null) execute function private.make_planned_call();

-- When a visit is deleted, the planned call that it had marked as done is due again, unless another visit counts for it: the one that the deleted
-- visit was merged into, or one that was made on the planned day or later, but before the store's next planned call.
create function private.reopen_planned_call() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  select id into new.visit_id from rn_visits where id = private.standing_call(old.visit_id);
  if new.visit_id is null then
    select id into new.visit_id from rn_visits v
    where account_id = new.account_id and visited_by is not null and visit_date >= new.planned_on and not exists (
      select from rn_planned_calls c
      where c.visit_id = v.id or c.account_id = v.account_id and status <> 'skipped' and planned_on > new.planned_on and planned_on <= visit_date)
    order by visit_date, id limit 1;
  end if;
  if new.visit_id is null then new.status := 'planned'; end if;
  return new;
end $$;
create trigger rn_planned_calls_20_reopen before update of visit_id on rn_planned_calls for each row
  when (old.visit_id is not null and new.visit_id is null and new.status = 'done') execute function private.reopen_planned_call();

-- Changes how often a store is called on, or from which day on, together with its planned calls. Answers false, and changes nothing, if somebody has
-- changed the series or one of these calls since the page read them, or if another call has taken one of the new days.
--   p_seen    `call_frequency_weeks` and `call_anchor`, the day from which the series runs, as the page read them
--   p_series  both as they are to be
--   p_gone    the planned calls to delete, as the page read them
--   p_calls   the planned calls to write in their place
create function rn_series_change(p_account uuid, p_seen jsonb, p_series jsonb, p_gone jsonb, p_calls jsonb) returns boolean language plpgsql as $$
declare
  seen constant rn_account_settings := jsonb_populate_record(null::rn_account_settings, p_seen);
  series constant rn_account_settings := jsonb_populate_record(null::rn_account_settings, p_series);
  gone constant uuid[] := array(select id from jsonb_populate_recordset(null::rn_planned_calls, p_gone));
begin
  perform private.work_store(p_account);
  insert into rn_account_settings (distributor_id, account_id) select distributor_id, id from accounts where id = p_account
  on conflict (account_id) do nothing;
  -- Waits for a visit that is just marking one of these calls as done.
  perform from rn_planned_calls where id = any (gone) order by id for update;
  perform from rn_account_settings where account_id = p_account and call_frequency_weeks is not distinct from seen.call_frequency_weeks
    and call_anchor is not distinct from seen.call_anchor for update;
  if not found
    or exists (select from jsonb_populate_recordset(null::rn_planned_calls, p_gone) g where not exists (
      select from rn_planned_calls c where c.id = g.id and (c.planned_on, c.status, c.pinned) = (g.planned_on, g.status, g.pinned)))
    or exists (select from jsonb_populate_recordset(null::rn_planned_calls, p_calls) join rn_planned_calls c using (planned_on)
      where c.account_id = p_account and c.id <> all (gone))
  then return false; end if;

  delete from rn_planned_calls where id = any (gone);
  insert into rn_planned_calls (id, distributor_id, territory_id, account_id, planned_on, rule_date, pinned, status, sort, created_by, updated_at)
  select c.id, a.distributor_id, a.territory_id, a.id, c.planned_on, c.rule_date, c.pinned, c.status, c.sort, auth.uid(), now()
  from jsonb_populate_recordset(null::rn_planned_calls, p_calls) c, accounts a where a.id = p_account;
  update rn_account_settings set call_frequency_weeks = series.call_frequency_weeks, call_anchor = series.call_anchor,
    call_dow = extract(dow from series.call_anchor), updated_at = now()
  where account_id = p_account;
  return true;
end $$;

-- When a store without a call frequency gets one, single calls on the days of its series become calls of the series (`rule_date`). If one of them is
-- moved later, the series puts no other call on its old day.
create function private.rejoin_series() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_planned_calls set rule_date = planned_on, updated_at = now()
  where account_id = new.account_id and status = 'planned' and rule_date is null and planned_on >= new.call_anchor
    and (planned_on - new.call_anchor) % (7 * new.call_frequency_weeks) = 0;
  return null;
end $$;
create trigger rn_account_settings_60_series after update on rn_account_settings for each row
  when (coalesce(old.call_frequency_weeks, 0) = 0 and new.call_frequency_weeks > 0) execute function private.rejoin_series();

-- Writes what the series of a territory's stores lack up to twelve weeks ahead, as its calendar does whenever that is opened: others read the plan,
-- too. Answers how many calls that were. A device's clock may be years off.
create function rn_plan_ahead(p_territory uuid, p_today date) returns integer language plpgsql as $$
declare
  today constant date := case when abs(p_today - current_date) > 1 then current_date else p_today end;
  written integer;
begin
  insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on, rule_date, created_by)
  select a.distributor_id, a.territory_id, a.id, due, due, auth.uid()
  from accounts a
  join rn_account_settings s on s.account_id = a.id and s.call_frequency_weeks > 0 and s.call_dow is not null
  cross join lateral (
    select s.call_anchor + n * 7 * s.call_frequency_weeks as due
    from generate_series(greatest(0, ceil((today - s.call_anchor) / (7.0 * s.call_frequency_weeks)))::integer,
      floor((today + 84 - s.call_anchor) / (7.0 * s.call_frequency_weeks))::integer) n) d
  where a.territory_id = p_territory and a.archived_at is null
    and p_territory = any ((select private.worked_territories())::uuid[]) and a.id in (select * from private.worked_accounts())
    and not exists (select from rn_planned_calls where account_id = a.id and due in (planned_on, rule_date))
  -- Of two who write it at once the second waits for the first, and never both.
  order by a.id, due
  on conflict (account_id, planned_on) do nothing;
  get diagnostics written = row_count;
  return written;
end $$;

create table rn_calendar_notes (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  day date not null,
  body text not null check (body ~ '\S'),
  created_by uuid,
  created_by_name text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index on rn_calendar_notes (territory_id, day);

alter table rn_calendar_notes enable row level security;
create policy reach on rn_calendar_notes
  using (territory_id = any ((select private.worked_territories())::uuid[]))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
    'This calendar is outside your reach.'));

create function private.guard_calendar_note() returns trigger
language plpgsql set search_path = public, pg_temp as $$
begin
  perform private.check(coalesce(old.created_by, auth.uid()) = auth.uid() or private.is_admin(),
    'Only its writer or a distributor admin can change this note.');
  return coalesce(new, old);
end $$;
create trigger rn_calendar_notes_10_guard before update or delete on rn_calendar_notes
  for each row when (private.from_page()) execute function private.guard_calendar_note();

create trigger rn_calendar_notes_20_author before insert or update on rn_calendar_notes
  for each row when (auth.uid() is not null) execute function private.stamp_author();
