create or replace function private.left_behind(store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return (select max(until) from private.left_territories where account_id = store);
end $$;
