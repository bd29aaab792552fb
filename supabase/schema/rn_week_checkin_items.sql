-- The receipts on check-in sheets: the lines under "Misc".
create table rn_week_checkin_items (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  checkin_id uuid not null references rn_week_checkins on delete cascade,
  kind text not null default 'misc' check (kind = 'misc'),
  description text,
  amount numeric(12,2),
  sort integer not null default 0
);
call private.guard_figures('rn_week_checkin_items');
alter table rn_week_checkin_items enable row level security;

create policy reads on rn_week_checkin_items for select using (exists (select from rn_week_checkins c where c.id = checkin_id));
create policy writes on rn_week_checkin_items
  using (exists (
    select from rn_week_checkins c where c.id = checkin_id and c.territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and exists (
      select from rn_week_checkins c where c.id = checkin_id and c.territory_id = any ((select private.worked_territories())::uuid[])),
    'This territory''s sheet is not yours to fill in.'));

create index on rn_week_checkin_items (checkin_id);

create or replace trigger rn_week_checkin_items_05_id before update of id on rn_week_checkin_items for each row when (new.id <> old.id) execute function private.keep_id();

-- Refuses to change the receipts of a check-in sheet if a later sheet has claimed them. Waits while the sheet is being turned in, by itself or
-- together with a later one.
create trigger rn_week_checkin_items_10_claim before insert or update or delete on rn_week_checkin_items
  for each row when (private.from_page()) execute function private.keep_claimed_item();
