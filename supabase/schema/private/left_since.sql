create or replace function private.left_since(day date) returns setof private.left_territories
language sql stable security definer set search_path = public, pg_temp as $$
  select l.* from private.left_territories l join accounts a on a.id = account_id
  where until >= day and distributor_id = private.my_distributor() and private.works() $$;
