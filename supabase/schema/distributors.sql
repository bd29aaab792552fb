-- The distributors that use this database. No page can add or change one: the backend adds them when it starts (`backend/founder.ts`), or somebody
-- does it by hand.
create table distributors (
  id uuid not null default gen_random_uuid() primary key,
  name text not null
);
call private.guard_figures('distributors');
alter table distributors enable row level security;

create policy reads on distributors for select using (id = (select private.my_distributor()));

create or replace trigger rn_distributors_05_id before update of id on distributors for each row when (new.id <> old.id) execute function private.keep_id();
