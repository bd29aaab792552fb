-- Whether there is no row with the id `one` in a table, not even one that the caller can't read. False if `one` is null.
create or replace function private.is_deleted(rows_of regclass, one uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  execute format('select $1 where not exists (select from %s where id = $1)', rows_of) into one using one;
  return one is not null;
end $$;
