-- The last week that is closed for a store: its territory has turned it in, or a territory that the store has left had done so by then.
create or replace function private.closed_for(store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return greatest(private.closed_until((select territory_id from accounts where id = store)), private.left_behind(store));
end $$;
