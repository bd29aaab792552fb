-- Where the saves and the paper of a call go: to the one that it was merged into, once it is gone itself. Behind row rules the index of those could
-- not be used, and each new call would look through all that were ever made.
create or replace function private.standing_call(call uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select id from rn_visits where id = call), (select id from rn_visits where merged <> '{}' and merged @> array[call] limit 1), call);
end $$;
