-- The call that takes the saves and the paper of a call: if it was merged into another one, that one, else the call itself. This function runs with
-- its owner's rights. Under row rules, Postgres could not use the index on `merged`, and would look through all calls for each new one.
create or replace function private.standing_call(call uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select id from rn_visits where id = call), (select id from rn_visits where merged <> '{}' and merged @> array[call] limit 1), call);
end $$;
