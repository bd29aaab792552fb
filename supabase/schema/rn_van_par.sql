-- What a fully stocked van carries; 0 = none of it, no row = no level.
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

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create trigger rn_van_par_10_login after insert or update on rn_van_par for each row execute function private.own_login('updated_by');
