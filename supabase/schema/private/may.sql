-- Whether the signed-in login has a capability (`cap`), such as `invoice`. Like `rn_can`, except that every admin may deliver and pull orders, even
-- if the role was not given these capabilities.
create or replace function private.may(cap text) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return rn_can(cap) or cap in ('deliver', 'pull_orders') and private.is_admin();
end $$;
