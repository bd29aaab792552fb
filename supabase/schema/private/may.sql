-- As `rn_can`; an admin role also delivers and pulls orders, whatever the grid says.
create or replace function private.may(cap text) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return rn_can(cap) or cap in ('deliver', 'pull_orders') and private.is_admin();
end $$;
