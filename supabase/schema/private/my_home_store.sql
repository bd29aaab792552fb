-- The one store that a store login writes to.
create or replace function private.my_home_store() returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select a.id from private.me m join accounts a on a.id = m.dealer_id and a.distributor_id = m.distributor_id where m.is_store);
end $$;
