-- Whether the store has an open call whose goods the rep brings in place of a driver (`rn_call_carry`).
create or replace function private.is_carried(store uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (select from rn_visits where account_id = store and status = 'open' and carried_by_rep);
end $$;
