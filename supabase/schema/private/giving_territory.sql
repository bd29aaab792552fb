-- Goods come off the van of the store's territory, or of another one in the login's reach. With its seal they come off the van that sold them,
-- whoever sends the paper and wherever its store is by then.
create or replace function private.giving_territory(asked uuid, store uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (
    select coalesce(nullif(current_setting('fieldhand.van', true), '')::uuid,
      case when asked is null or asked = any (private.worked_territories()) then asked else territory_id end)
    from accounts where id = store);
end $$;
