-- The territory on whose sheet a store's week stands. Some of it is filed three days off.
create or replace function private.sheet_of(store uuid, week date) returns uuid
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return coalesce((select territory_id from private.left_territories where account_id = store and until >= week - 3 order by until limit 1),
                  (select territory_id from accounts where id = store));
end $$;
