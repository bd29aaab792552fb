-- The last week that a territory had turned in when the store left it; null if there is no such week. The store's work up to that week stands on
-- sheets of territories that it has left.
create or replace function private.left_behind(store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return (select max(until) from private.left_territories where account_id = store);
end $$;
