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
  -- The calls that were merged into this one. Saves of them that a device still holds go to this call.
  merged uuid[] not null default '{}'::uuid[],
  -- Figures that two people have changed without knowing of each other, each with `to`: the person who still has to be told.
  unread jsonb,
  created_at timestamptz not null default now(),
  -- When the call was saved, by the device's clock. Drafts on devices are compared with it, so what the database changes by itself leaves it as it
  -- is. Only a merge adds a millisecond.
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

-- Finds the calls in the first half of `rn_doubtful_visits`.
create index on rn_visits (account_id) where least(visit_date, week_ending) < '2015-01-01' or week_ending - visit_date not between -14 and 60;

create or replace trigger rn_visits_05_id before update of id on rn_visits for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for new calls and documents, whose `account_id` is no foreign key. If their store is being deleted at this moment, they wait here, and are
-- then refused.
create trigger rn_visits_05_store before insert on rn_visits for each row execute function private.hold_store();

-- Trigger that files a call under its own week or, if that is turned in already, under the open one. Pages and held saves go on naming the week that
-- is turned in, so the call keeps the later week.
-- A call that stands on a turned-in sheet already stays there, even if the week that its page names is open again.
-- But when somebody begins a call that the database has opened for arrived goods, it is filed like a new one: no sheet has listed it yet.
create trigger rn_visits_10_guard before insert or update on rn_visits for each row when (private.from_page()) execute function private.guard_call();

-- Trigger for all that is written to a call: a save that comes too late changes nothing, and the status follows the call's paper.
create trigger rn_visits_10_keep before insert or update on rn_visits for each row execute function private.keep_visit();

-- A call with paper can't move to another store, because its documents name the store, too.
create trigger rn_visits_11_store before update of account_id on rn_visits
  for each row when (old.account_id <> new.account_id and private.from_page()) execute function private.keep_store_of_paper();

-- Tells the person who had saved a call that a later save has changed the same figures. The page writes these figures into `unread`. This trigger
-- adds for whom they are (`to`) and who has changed them (`by`). Once they are read, the page writes null, which removes only those for its own
-- login.
create trigger rn_visits_11_unread before update of unread on rn_visits
  for each row when (new.unread is distinct from old.unread) execute function private.tell_who_saved();

-- Calls and payouts keep the territory that their store was on, even when that territory has been deleted. So there is no foreign key that would
-- refuse a territory of another distributor. If a page writes one, this puts the store's territory in its place.
create trigger rn_visits_12_territory before insert or update of territory_id on rn_visits
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();
create trigger rn_visits_20_delete before delete on rn_visits for each row execute function private.keep_committed_visit();

-- Trigger that has a store's `rn_shelf_years` added up anew when one of its calls is deleted, or gets another day, week or store. The sums depend on
-- the order of the calls.
create trigger rn_visits_30_shelf_delete after delete on rn_visits for each row execute function private.call_moved();

-- A store's `rn_shelf_years` are also added up anew when somebody begins a call that the database has opened for arrived goods.
create or replace trigger rn_visits_30_shelf_update after update of account_id, visit_date, week_ending, visited_by on rn_visits for each row
  when ((old.account_id, old.visit_date, old.week_ending, old.visited_by is null)
    is distinct from (new.account_id, new.visit_date, new.week_ending, new.visited_by is null))
  execute function private.call_moved();

-- When a rep takes over a delivery from the driver, the store's special orders in the warehouse go onto a load ticket for the van.
create trigger rn_visits_40_carried after update on rn_visits for each row
  when (new.carried_by_rep and not old.carried_by_rep) execute function private.load_carried();

-- If a call or a document is corrected to another store, its rows in another table follow. The arguments name that table, and its column with the id
-- of the call or document.
create trigger rn_visits_40_lines after update of account_id on rn_visits for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_visit_lines', 'visit_id');
create trigger rn_visits_45_tally after insert or update or delete on rn_visits for each row execute function private.tally_visit();

-- A visit marks the planned call of its day as done or, if there is none, the last one before. A visit that was opened for goods that came in does so
-- only once somebody has worked on it (`visited_by`). If a visit's day or store is corrected, the call that it had marked is due again.
create trigger rn_visits_47_planned after insert or update of visit_date, account_id, visited_by on rn_visits for each row
  when (new.visited_by is not null) execute function private.make_planned_call();

-- Trigger that counts again what a store got when a page changes the status of its call, for instance when somebody closes a call whose documents are
-- all void. When documents change, `private.settle_call` does that.
create trigger rn_visits_50_went after update on rn_visits for each row
  when (old.status <> new.status and private.from_page()) execute function private.count_closed_call();
