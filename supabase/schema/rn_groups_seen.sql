-- Groups of stores, each with its stores and with the logins that see these through the group (`home`: a login's own store). `p_group`: answers this
-- group. `p_person`: answers the groups that this login was given. `managed`: whether the caller may put stores into groups and take them out.
-- The answer has all stores of a group, also those at which the caller may not work: who gives these stores to a login has to know all of them.
create or replace function rn_groups_seen(p_group uuid default null, p_person uuid default null) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  ours constant uuid := private.my_distributor();
begin
  return (
    with login as (
      select distinct s.scope_id, p.id, p.dealer_id, coalesce(private.joined('', p.name), p.email) as name
      from role_assignments s join profiles p on p.id = s.person_id and p.role = s.role and p.distributor_id = s.distributor_id
      where s.distributor_id = ours and s.scope_kind = 'group' and p.retired_at is null
        and private.today(ours) between s.starts_on and coalesce(s.ends_on, 'infinity')
    )
    select coalesce(jsonb_agg(jsonb_build_object('id', g.id, 'name', g.name, 'managed', private.may('manage_groups'),
      'stores', (select coalesce(jsonb_agg(jsonb_build_object('id', id, 'name', name) order by name), '[]') from accounts where group_id = g.id),
      'logins', (select coalesce(jsonb_agg(jsonb_build_object('name', name, 'home', dealer_id) order by name), '[]') from login where scope_id = g.id))
      order by g.name), '[]')
    from account_groups g
    where g.distributor_id = ours and (private.manages() or private.may('manage_groups'))
      and (g.id = p_group or g.id in (select scope_id from login where id = p_person)));
end $$;
