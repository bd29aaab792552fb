-- What a login oversees beyond its own territory or store: a further territory, or the stores of a group (`scope_kind`). A row counts only while the
-- login has this `role`. Rows stay when their login is deleted.
create table role_assignments (
  id uuid not null default gen_random_uuid() primary key,
  person_id uuid not null,
  person_name text,
  role text not null,
  scope_kind text not null check (scope_kind in ('territory', 'group')),
  scope_id uuid not null,
  distributor_id uuid not null references distributors,
  -- By default, today's date in the time zone where a day begins last. Pages look for rows that have begun by the date of the device, and would not
  -- find a new row that begins later.
  starts_on date not null default (now() at time zone 'Etc/GMT+12')::date,
  ends_on date
);
call private.guard_figures('role_assignments');

-- Admins and sales managers read all rows of their distributor. Others read the rows of those logins that they can read: their own, and reps also
-- those of their stores.
alter table role_assignments enable row level security;

create policy reads on role_assignments for select using (
  distributor_id = (select private.my_distributor())
  and ((select private.manages()) or person_id in (select id from profiles)));
create policy adds on role_assignments for insert with check (
  case scope_kind
    when 'territory' then private.check(distributor_id = (select private.administered()),
      'Only a distributor admin sets the territories somebody oversees.')
    else private.check(private.may_extend(person_id, scope_id) and distributor_id = (select private.my_distributor()),
      'Your login may not give this login further stores.')
  end);
create policy removes on role_assignments for delete using (
  distributor_id = (select private.my_distributor())
  and case scope_kind when 'territory' then (select private.is_admin()) else private.may_extend(person_id, scope_id) end);

-- Only somebody who works all stores of a group may give them to a login. Anybody else might know that login's password, and could then see the other
-- stores through it.
create policy strangers on role_assignments as restrictive for insert with check (private.check(
  scope_kind <> 'group' or private.works_group(scope_id),
  'This login would reach stores that yours does not. Somebody who works them all has to hand them over.'));

create index on role_assignments (person_id);
create index on role_assignments (distributor_id, scope_kind, scope_id);

create or replace trigger rn_role_assignments_05_id before update of id on role_assignments for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for rows that give rights to logins. A row is only deleted once these logins have finished the act that they are in the middle of: each act
-- locks its login's row in `profiles` (`private.hold`).
create trigger role_assignments_10_acts before delete on role_assignments for each row execute function private.await_acts();
