create table rn_sales_weeks (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  week_ending date not null,
  sales numeric(12,2),
  oem_sales numeric(12,2),
  source text not null check (source in ('typed', 'import')),
  -- Whether the week came from a workbook, even if somebody has typed other figures since. Weeks before it that are blank in the workbook are
  -- included in its figures.
  from_workbook boolean not null default false,
  unique (territory_id, week_ending),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_sales_weeks');
alter table rn_sales_weeks enable row level security;

create policy workers on rn_sales_weeks
  using (distributor_id = (select private.my_distributor())
    and ((select private.manages()) or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
    'This territory''s figures are not yours to change.'));
create policy removes on rn_sales_weeks as restrictive for delete using (territory_id = any ((select private.worked_territories())::uuid[]));

create index on rn_sales_weeks (distributor_id, week_ending);

create or replace trigger rn_sales_weeks_05_id before update of id on rn_sales_weeks for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for tables whose rows more people can read than change. Only people who work in a row's territory may change the row, and nobody may give
-- it to another territory. The trigger's argument is the sentence that others read.
create trigger rn_sales_weeks_10_territory before update on rn_sales_weeks
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s figures are not yours to change.');

-- Trigger that keeps a week's typed figures when a workbook has others for that week: it answers null, so the row isn't updated.
create trigger rn_sales_weeks_20_typed before update on rn_sales_weeks
  for each row when (old.source = 'typed' and new.source = 'import') execute function private.keep_typed_week();
create trigger rn_sales_weeks_21_workbook before insert or update on rn_sales_weeks for each row execute function private.keep_workbook();

-- Trigger that deletes a week without any figure. If it stayed as a typed week, it would keep out the figures of a workbook.
create trigger rn_sales_weeks_30_blank after insert or update on rn_sales_weeks
  for each row when (new.sales is null and new.oem_sales is null) execute function private.drop_blank_week();
