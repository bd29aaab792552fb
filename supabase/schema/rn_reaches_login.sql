-- Whether the caller may work at every store that the login `p_id` reaches, now or from a later day on. If not, the caller can't make this login or
-- set its password: with the password, they could sign in as it, and see stores that they may not see.
create or replace function rn_reaches_login(p_id uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.me m join profiles p on p.distributor_id = m.distributor_id
    where p.id = p_id and not exists (
      select from accounts a
      where a.distributor_id = p.distributor_id and a.id not in (select * from private.worked_accounts())
        and (case when p.dealer_id is null then a.territory_id = p.territory_id else a.id = p.dealer_id end
          or a.territory_id is not null and p.role = 'fieldhand' and exists (
            select from rn_role_capabilities c
            where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'see_all_territories')
          or exists (
            select from role_assignments s
            where s.person_id = p.id and s.role = p.role and s.scope_id in (a.territory_id, a.group_id)
              and coalesce(s.ends_on, 'infinity') >= private.today(p.distributor_id)))));
end $$;
