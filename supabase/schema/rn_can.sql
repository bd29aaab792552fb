-- Whether the role of the signed-in login has a capability (`cap`), such as `invoice`. The roles `admin` and `super_admin` have all.
create or replace function rn_can(cap text) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.me m
    where m.is_super
      or exists (select from rn_role_capabilities c where c.distributor_id = m.distributor_id and c.role = m.role and c.capability = cap)
      or exists (select from role_capabilities c where c.distributor_id = m.distributor_id and c.role = m.role and c.capability = cap));
end $$;
