create or replace function private.note_keeper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.kept_by := coalesce((select id from private.me where territory_id = new.territory_id), old.kept_by);
  return new;
end $$;
