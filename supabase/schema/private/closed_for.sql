-- The last week whose sheet no more of a store's goes onto: its territory has turned it in, or one that it has left.
create or replace function private.closed_for(store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return greatest(private.closed_until((select territory_id from accounts where id = store)), private.left_behind(store));
end $$;
