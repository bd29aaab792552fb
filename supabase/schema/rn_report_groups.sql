-- Groups of dealers that people have put together for the reports. `members`: for each dealer, the territory's code, a "|", and the dealer's name.
create table rn_report_groups (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  name text not null check (btrim(name) <> ''),
  members text[] not null,
  updated_at timestamptz not null default now(),
  created_by uuid
);
call private.guard_figures('rn_report_groups');
alter table rn_report_groups enable row level security;

create policy reads on rn_report_groups for select
  using (distributor_id = (select private.my_distributor()) and not (select private.is_store()));
create policy workers_write on rn_report_groups
  using ((select private.works()) and distributor_id = (select private.my_distributor()))
  with check (private.check((select private.works()) and distributor_id = (select private.my_distributor()),
                            'Your login may not change report groups.'));

create index on rn_report_groups (distributor_id);

create or replace trigger rn_report_groups_05_id before update of id on rn_report_groups for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_report_groups_10_login after insert or update on rn_report_groups
  for each row execute function private.own_login('created_by');
