create table rn_time_off (
  id uuid not null default gen_random_uuid() primary key,
  status text not null default 'requested' check (status in ('requested', 'approved', 'declined', 'fulfilled', 'revoked')),
  requested_by uuid not null,
  raised_by uuid,
  requested_at timestamptz not null default now(),
  approved_at timestamptz,
  approved_by uuid,
  declined_at timestamptz,
  declined_by uuid,
  decline_reason text,
  revoked_at timestamptz,
  revoked_by uuid,
  revoke_reason text,
  updated_at timestamptz not null default now(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  from_date date not null,
  to_date date not null,
  reason text,
  check (to_date >= from_date),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_time_off');
alter table rn_time_off enable row level security;

create policy reads on rn_time_off for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or territory_id = any ((select private.worked_territories())::uuid[]) or false));
create policy changes on rn_time_off for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or territory_id = any ((select private.worked_territories())::uuid[]) or false));
create policy adds on rn_time_off for insert with check (private.check(distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]), 'That territory is outside your reach.') and private.check(requested_by = (select auth.uid()), 'This can only be recorded under your own login.'));
create policy removes on rn_time_off for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by))));

create index on rn_time_off (territory_id, from_date);
create index on rn_time_off (distributor_id, updated_at desc);
create index on rn_time_off (distributor_id) where status = 'requested';

create or replace trigger rn_time_off_05_id before update of id on rn_time_off for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_time_off_10_guard before insert or update on rn_time_off for each row execute function private.request_guard('approve_time_off', '{}', '{}', '', '{}');

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_time_off_20_stamp before insert or update on rn_time_off for each row execute function private.request_stamp();
