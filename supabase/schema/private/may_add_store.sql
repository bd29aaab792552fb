create or replace function private.may_add_store(distributor uuid, territory uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce(distributor = private.my_distributor()
    and (territory = any (private.worked_territories()) or territory is null and private.is_admin()), false);
end $$;
