-- The lines of calls: one for each part that was counted, ordered or lost. `account_id` repeats the call's store, so that row rules can judge half a
-- million lines without looking at their calls.
create table rn_visit_lines (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  visit_id uuid not null references rn_visits on delete cascade,
  account_id uuid,
  part_no text not null,
  product_id uuid,
  par_at_visit numeric,
  counted numeric,
  suggested numeric,
  ordered numeric,
  lost_qty numeric,
  lost_unit_value numeric(12,2),
  -- The week in which the lost sale counts, if that isn't the call's own week: this was turned in before somebody noted the sale.
  lost_week date,
  note text,
  sort integer,
  delivered numeric,
  unique (visit_id, part_no),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id)
);
call private.guard_figures('rn_visit_lines');
alter table rn_visit_lines enable row level security;

create policy store_workers on rn_visit_lines using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_visit_lines (distributor_id, lost_week) where lost_week is not null;

create or replace trigger rn_visit_lines_05_id before update of id on rn_visit_lines for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for lines of calls: fills in the store and, on open calls, a missing product, and decides in which week a lost sale counts.
create trigger rn_visit_lines_10_keep before insert or update on rn_visit_lines for each row execute function private.keep_visit_line();

-- Trigger for lines of calls. By itself, a finished call doesn't bill special orders that arrive later. If more is ordered on such a call, this lets
-- it bill them after all, until the transaction ends (`private.reopen`).
create trigger rn_visit_lines_50_late_insert after insert on rn_visit_lines
  for each row when (new.ordered > 0) execute function private.order_late();
create trigger rn_visit_lines_50_late_update after update of ordered on rn_visit_lines
  for each row when (new.ordered > greatest(old.ordered, 0)) execute function private.order_late();

-- Trigger that has a store's `rn_shelf_years` added up anew when the lines of its calls change.
create trigger rn_visit_lines_30_shelf_delete after delete on rn_visit_lines referencing old table as written
  for each statement execute function private.lines_counted();
create trigger rn_visit_lines_30_shelf_insert after insert on rn_visit_lines referencing new table as written
  for each statement execute function private.lines_counted();
create trigger rn_visit_lines_30_shelf_update after update on rn_visit_lines referencing old table as was new table as written
  for each statement execute function private.lines_counted();
