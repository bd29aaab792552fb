-- A turned-in sheet closes the pay period that ends there. A closed period outlives its territory, so there is no key to it.
create table rn_week_checkins (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  week_ending date not null,
  ending_mileage numeric(10,1),
  -- Until somebody types it, it follows the cash that is due.
  exp_rings numeric(12,2),
  exp_auto numeric(12,2),
  exp_travel numeric(12,2),
  exp_gas numeric(12,2),
  exp_demo numeric(12,2),
  notes text,
  submitted_at timestamptz,
  submitted_by uuid,
  -- Whoever looks at the sheet may not read who that is.
  submitted_name text,
  -- The later week whose sheet was turned in for this one, too. These expenses count there, whatever is turned in or reopened since.
  claim_week date,
  -- The first day that it was turned in for.
  covers_since date,
  updated_at timestamptz,
  -- Who of those that run the territory wrote the sheet last: its expenses are theirs.
  kept_by uuid,
  unique (distributor_id, id),
  unique (territory_id, week_ending)
);
call private.guard_figures('rn_week_checkins');

-- Everybody who works reads the turned-in sheets: all of them together make the pay periods.
alter table rn_week_checkins enable row level security;

create policy reads on rn_week_checkins for select using (
  (select private.works()) and distributor_id = (select private.my_distributor())
  and (submitted_at is not null or territory_id = any ((select private.worked_territories())::uuid[])));
create policy adds on rn_week_checkins for insert with check (private.check(
  distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
  'This territory''s sheet is not yours to fill in.'));
create policy changes on rn_week_checkins for update
  using ((select private.works()) and distributor_id = (select private.my_distributor()))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
    'This territory''s sheet is not yours to fill in.'));

create index on rn_week_checkins (distributor_id, week_ending);

create or replace trigger rn_week_checkins_05_id before update of id on rn_week_checkins for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for rows of a territory that more people read than may change them: they are judged as they stand, too, and stay with their
-- territory. Its argument says whose they are.
create trigger rn_week_checkins_10_territory before update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s sheet is not yours to fill in.');

-- Every turned-in sheet closes a pay period for the whole distributor: one of a week to come would take all that is still open along.
create trigger rn_week_checkins_11_week before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_week();

-- Who has turned a sheet in, and when, the database writes down itself, like what it has claimed.
create trigger rn_week_checkins_12_claim before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_claim();
create trigger rn_week_checkins_20_keeper before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.note_keeper();

-- So does whoever has turned in a sheet.
create trigger rn_week_checkins_20_name before insert or update on rn_week_checkins
  for each row execute function private.name_submitter();

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create trigger rn_week_checkins_10_login after insert or update on rn_week_checkins
  for each row execute function private.own_login('submitted_by');

-- Every dollar that a rep is owed stands on one turned-in sheet, and none changes by what happens on another. A sheet claims the cash of its weeks,
-- wherever that is counted since, and what was saved for earlier ones; reopened, it lets go of them. A week that a later sheet has claimed leaves
-- everything there when it is turned in by itself.
-- A loan that stays on a later sheet is filed under its week, as all else there: in those between its store may have been elsewhere.
-- What was turned in by itself beneath a sheet has left that everything: reopened and turned in again, it covers those weeks as before.
-- A week can't be turned in if its paper or money would stay on a later sheet, and a third sheet covers that one's week, too: once the
-- later sheet is reopened, all of it would go onto the third.
create trigger rn_week_checkins_30_cash after update on rn_week_checkins
  for each row when ((new.submitted_at is null) <> (old.submitted_at is null)) execute function private.claim_cash();
create trigger rn_week_checkins_30_cash_new after insert on rn_week_checkins
  for each row when (new.submitted_at is not null) execute function private.claim_cash();
create trigger rn_week_checkins_40_reading after update on rn_week_checkins
  for each row when ((new.submitted_at is null) <> (old.submitted_at is null)) execute function private.keep_reading();
create trigger rn_week_checkins_40_reading_new after insert on rn_week_checkins
  for each row when (new.submitted_at is not null) execute function private.keep_reading();
