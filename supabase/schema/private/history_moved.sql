-- Trigger that raises the version of a distributor's history (`rn_history_loads`), so that devices read the history again.
create or replace function private.history_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_history_loads as l select distinct distributor_id, 1, now() from touched
  on conflict (distributor_id) do update set version = l.version + 1, loaded_at = excluded.loaded_at;
  return null;
end $$;
