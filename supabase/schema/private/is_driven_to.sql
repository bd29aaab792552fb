-- A driver brings what such a store has ordered straight from the warehouse, unless its rep has taken that over.
create or replace function private.is_driven_to(store uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.is_driven(store) and not exists (select from rn_visits where account_id = store and status = 'open' and carried_by_rep);
end $$;
