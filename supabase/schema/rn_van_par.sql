-- How much of each part a fully stocked van carries. 0 means none; a part without a row has no stock level.
create table rn_van_par (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  location_id uuid not null references rn_stock_locations on delete cascade,
  part_no text not null,
  par numeric(12,3) not null check (par >= 0),
  updated_by uuid,
  updated_at timestamptz,
  unique (location_id, part_no)
);
call private.guard_figures('rn_van_par');
alter table rn_van_par enable row level security;

create policy reads on rn_van_par for select using (location_id = any ((select private.seen_locations())::uuid[]));
create policy writes on rn_van_par
  using (location_id = any ((select private.covered_locations())::uuid[]))
  with check (private.check(
    location_id = any ((select private.covered_locations())::uuid[]) and distributor_id = (select private.my_distributor()),
    'This stock location is outside your reach.'));

create or replace trigger rn_van_par_05_id before update of id on rn_van_par for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_van_par_10_login after insert or update on rn_van_par for each row execute function private.own_login('updated_by');
