-- Whether drivers deliver to a store what its rep sells there: the store is marked for that, and so is its territory (`rep_orders`).
create or replace function private.is_driven(store uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from accounts a join rn_account_settings s on s.account_id = a.id join rn_territory_settings t on t.territory_id = a.territory_id
    where a.id = store and s.is_delivery and t.delivery_mode = 'rep_orders');
end $$;
