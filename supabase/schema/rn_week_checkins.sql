-- The check-in sheets: one for each territory and week ending. A turned-in sheet closes the pay period that ends with its week. The period stays
-- closed when the territory is deleted, so `territory_id` is no foreign key.
create table rn_week_checkins (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  week_ending date not null,
  ending_mileage numeric(10,1),
  -- Cash payouts that the rep claims back: "Rings" on the screen. While this is null, the page shows what is due; turning the sheet in writes it.
  exp_rings numeric(12,2),
  exp_auto numeric(12,2),
  exp_travel numeric(12,2),
  exp_gas numeric(12,2),
  exp_demo numeric(12,2),
  notes text,
  submitted_at timestamptz,
  submitted_by uuid,
  -- The name of `submitted_by`. Not everybody who reads the sheet may read that person's profile.
  submitted_name text,
  -- If a later week's sheet was turned in for this week, too: that week. It claims these expenses, even if this sheet is turned in or reopened since.
  claim_week date,
  -- The first day that the sheet was turned in for. That may be several weeks before `week_ending`.
  covers_since date,
  updated_at timestamptz,
  -- Who wrote this sheet last, of the people whose own territory it is. The expenses on the sheet are owed to that person, even if somebody else has
  -- written it since.
  kept_by uuid,
  unique (distributor_id, id),
  unique (territory_id, week_ending)
);
call private.guard_figures('rn_week_checkins');

-- All reps, managers and admins read every turned-in sheet, because the sheets of all territories together make the pay periods.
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

-- Trigger for tables whose rows more people can read than change. Only people who work in a row's territory may change the row, and nobody may give
-- it to another territory. The trigger's argument is the sentence that others read.
create trigger rn_week_checkins_10_territory before update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s sheet is not yours to fill in.');

-- Checks the week of a check-in sheet: the week can't be changed, and must have begun before the sheet is turned in. Every turned-in sheet closes a
-- pay period for the whole distributor, so one for a future week would also close all weeks before it that are still open.
create trigger rn_week_checkins_11_week before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_week();

-- Trigger for what pages write on check-in sheets. The database itself notes when a sheet was turned in and by whom, the first day that it covers
-- (`covers_since`), and which later sheet has claimed it (`claim_week`): pages can't change that. Nor can they change expenses that a later sheet has
-- claimed.
create trigger rn_week_checkins_12_claim before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_claim();

-- Trigger that notes in `kept_by` who writes a check-in sheet, if the territory is that person's own.
create trigger rn_week_checkins_20_keeper before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.note_keeper();

-- Trigger that writes the name of the person who turned in a check-in sheet. Somebody without a name is called by the part of their e-mail
-- address before the @.
create trigger rn_week_checkins_20_name before insert or update on rn_week_checkins
  for each row execute function private.name_submitter();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_week_checkins_10_login after insert or update on rn_week_checkins
  for each row execute function private.own_login('submitted_by');

-- Trigger for a check-in sheet that is turned in or reopened. Every dollar that a rep is owed has to stand on one turned-in sheet, and to stay there
-- whatever happens to other sheets. So these rules hold:
--   - A sheet that is turned in claims the payouts and expenses of its weeks, and payouts that were saved late for earlier weeks. It keeps them even
--     if they are moved to another week.
--   - A sheet that is reopened lets go of them.
--   - If a later sheet has claimed a week already, everything of that week stays there, even if the week is then turned in by itself.
-- A sheet that is reopened and turned in again covers the same weeks as before, except for those that were turned in while it was open. It
-- still covers weeks that were turned in by themselves before it was reopened, because everything of these weeks had stayed on it.
-- An agreement on machines that stays on a later sheet is filed under that sheet's week, because in the weeks between, its store may have been on
-- another territory.
-- A week can't be turned in if its paper or money would stay on a later sheet whose week a third sheet covers, too: once the later sheet
-- is reopened, all of it would go onto the third.
create trigger rn_week_checkins_30_cash after update on rn_week_checkins
  for each row when ((new.submitted_at is null) <> (old.submitted_at is null)) execute function private.claim_cash();
create trigger rn_week_checkins_30_cash_new after insert on rn_week_checkins
  for each row when (new.submitted_at is not null) execute function private.claim_cash();

-- Trigger that stores what stands on a check-in sheet when it is turned in (`private.sheet_readings`), and deletes that when the sheet is reopened.
create trigger rn_week_checkins_40_reading after update on rn_week_checkins
  for each row when ((new.submitted_at is null) <> (old.submitted_at is null)) execute function private.keep_reading();
create trigger rn_week_checkins_40_reading_new after insert on rn_week_checkins
  for each row when (new.submitted_at is not null) execute function private.keep_reading();
