-- Whether a driver brings a store its orders, straight from the warehouse. If the rep has taken that over on an open call, no driver does.
create or replace function private.is_driven_to(store uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.is_driven(store) and not exists (select from rn_visits where account_id = store and status = 'open' and carried_by_rep);
end $$;
