-- Trigger that notes in `kept_by` who writes a check-in sheet, if the territory is that person's own.
create or replace function private.note_keeper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.kept_by := coalesce((select id from private.me where territory_id = new.territory_id), old.kept_by);
  return new;
end $$;
