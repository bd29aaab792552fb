create table rn_visits (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  account_name text,
  territory_id uuid,
  visit_date date not null,
  week_ending date,
  notes text,
  source text not null default 'import' check (source in ('app', 'import')),
  status text not null default 'open' check (status in ('open', 'complete')),
  visited_by uuid,
  outcome text check (outcome = 'no_sale'),
  outcome_reason text,
  carried_by_rep boolean not null default false,
  -- Calls that have become part of this one: devices may still hold saves of them.
  merged uuid[] not null default '{}'::uuid[],
  -- Figures that two saves had changed without knowing of each other, each with `to`, who is still to read it.
  unread jsonb,
  created_at timestamptz not null default now(),
  -- The moment of the save by the device's clock: drafts on devices compare with it, so nothing here moves it.
  updated_at timestamptz not null default now(),
  -- Up to when the person who saved the call knew what its store had turned down. A device's own clock can't tell that.
  heard_until timestamptz,
  unique (distributor_id, id)
);
call private.guard_figures('rn_visits');
alter table rn_visits enable row level security;

create policy store_workers on rn_visits using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));
create policy colleagues on rn_visits as restrictive
  with check (private.check(private.is_colleague(visited_by), 'That person does not belong to this distributor.'));

create index on rn_visits (account_id, visit_date);
create index on rn_visits (distributor_id, week_ending, id);
create index on rn_visits (account_id) where status = 'open';
create index on rn_visits using gin (merged) where merged <> '{}';

-- Calls whose day or week hardly can be right. The page says what is wrong with each, by the day that it is where the rep is; so a day more is
-- let through here. The first half never changes and has an index of its own, the second one lies among the latest calls.
create index on rn_visits (account_id) where least(visit_date, week_ending) < '2015-01-01' or week_ending - visit_date not between -14 and 60;

create or replace trigger rn_visits_05_id before update of id on rn_visits for each row when (new.id <> old.id) execute function private.keep_id();

-- Calls and documents carry no key to their store. What is written while the store is deleted waits here, and is then refused.
create trigger rn_visits_05_store before insert on rn_visits for each row execute function private.hold_store();

-- A call stands on a sheet like all that is done there: where its week is turned in already, on the open one. Its page, and whatever a device still
-- holds of it, go on naming the week that was closed by then.
-- A call that another sheet has told of by then stays there, though the week that it is named for is open again.
create trigger rn_visits_10_guard before insert or update on rn_visits for each row when (private.from_page()) execute function private.guard_call();
create trigger rn_visits_10_keep before insert or update on rn_visits for each row execute function private.keep_visit();

-- Its paper names the store, too.
create trigger rn_visits_11_store before update of account_id on rn_visits
  for each row when (old.account_id <> new.account_id and private.from_page()) execute function private.keep_store_of_paper();

-- Whoever had saved a call before learns what a later save has met there. A page names those figures, and empties the column for who has read them.
create trigger rn_visits_11_unread before update of unread on rn_visits
  for each row when (new.unread is distinct from old.unread) execute function private.tell_who_saved();

-- Where the store stood that day, a row goes on saying when that territory is gone. So no key can tell it from another distributor's.
create trigger rn_visits_12_territory before insert or update of territory_id on rn_visits
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();
create trigger rn_visits_20_delete before delete on rn_visits for each row execute function private.keep_committed_visit();

-- With its day a call changes places among the others, and a call that goes takes its lines along.
create trigger rn_visits_30_shelf_delete after delete on rn_visits for each row execute function private.call_moved();
create trigger rn_visits_30_shelf_update after update of account_id, visit_date, week_ending on rn_visits for each row
  when ((old.account_id, old.visit_date, old.week_ending) is distinct from (new.account_id, new.visit_date, new.week_ending))
  execute function private.call_moved();

-- What a rep takes over from a driver comes to his van.
create trigger rn_visits_40_carried after update on rn_visits for each row
  when (new.carried_by_rep and not old.carried_by_rep) execute function private.load_carried();

-- Trigger for the heads of such lines, named by its arguments: a call or document that is put right to another store takes its lines along.
create trigger rn_visits_40_lines after update of account_id on rn_visits for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_visit_lines', 'visit_id');
create trigger rn_visits_45_tally after insert or update or delete on rn_visits for each row execute function private.tally_visit();

-- A visit makes the call that was planned for its day, or the last one before it. One that was opened for goods that came in has not been made yet.
-- Where its day is put right, the call that it had made is due again.
create trigger rn_visits_47_planned after insert or update of visit_date, account_id, visited_by on rn_visits for each row
  when (new.visited_by is not null) execute function private.make_planned_call();

-- A call whose paper is all void is closed by hand.
create trigger rn_visits_50_went after update on rn_visits for each row
  when (old.status <> new.status and private.from_page()) execute function private.count_closed_call();
