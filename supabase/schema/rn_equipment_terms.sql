-- The loan agreement's wording, a row for every wording that a state ever had.
create table rn_equipment_terms (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  jurisdiction text not null check (jurisdiction ~ '\S'),
  code text,
  title text not null,
  body text not null,
  active boolean not null default true,
  updated_at timestamptz not null default now(),
  unique (distributor_id, id)
);
call private.guard_figures('rn_equipment_terms');
alter table rn_equipment_terms enable row level security;

create policy reads on rn_equipment_terms for select
  using ((select private.works()) and distributor_id = (select private.my_distributor()));
create policy adds on rn_equipment_terms for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin sets the wording of the loan agreement.'));
create policy changes on rn_equipment_terms for update using (distributor_id = (select private.administered()));
create policy removes on rn_equipment_terms for delete using (distributor_id = (select private.administered()));

create unique index on rn_equipment_terms (distributor_id, jurisdiction) where active;

create or replace trigger rn_equipment_terms_05_id before update of id on rn_equipment_terms for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_equipment_terms_20_tidy before insert or update on rn_equipment_terms
  for each row execute function private.tidy_jurisdiction();
