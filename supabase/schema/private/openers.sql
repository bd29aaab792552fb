-- The people who can open a territory's check-in sheets. `runs`: whether the territory is their own.
create or replace function private.openers(place uuid) returns table (id uuid, runs boolean)
language sql stable security definer set search_path = public, pg_temp as $$
  select p.id, p.territory_id is not distinct from place
  from profiles p
  where p.distributor_id = private.my_distributor() and p.retired_at is null
    and p.role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'fieldhand')
    and (p.territory_id = place or p.role not in ('sales_manager', 'fieldhand')
      or exists (select from rn_role_capabilities c
                 where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'see_all_territories')
      or exists (select from role_assignments s
                 where s.person_id = p.id and s.role = p.role and s.scope_kind = 'territory' and s.scope_id = place
                   and private.today(p.distributor_id) between s.starts_on and coalesce(s.ends_on, 'infinity'))) $$;
