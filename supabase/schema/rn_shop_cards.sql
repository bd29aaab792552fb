-- The distributor's texts for its stores.
create table rn_shop_cards (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  slot text not null check (slot in ('newsletter', 'feature', 'visit_email')),
  title text,
  body text,
  -- Stores click this link, so it may only lead to a web page, and not run a script.
  link_url text check (link_url ~* '^https?://'),
  link_label text,
  updated_at timestamptz not null default now(),
  unique (distributor_id, slot),
  check (slot <> 'visit_email' or link_url is null)
);
call private.guard_figures('rn_shop_cards');
alter table rn_shop_cards enable row level security;

create policy reads on rn_shop_cards for select using (distributor_id = (select private.my_distributor()));
create policy adds on rn_shop_cards for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin writes to the stores.'));
create policy changes on rn_shop_cards for update using (distributor_id = (select private.administered()));
create policy removes on rn_shop_cards for delete using (distributor_id = (select private.administered()));

create or replace trigger rn_shop_cards_05_id before update of id on rn_shop_cards for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for tables whose `updated_at` is the database's clock.
create trigger rn_shop_cards_20_touch before insert or update on rn_shop_cards for each row execute function private.touch();
