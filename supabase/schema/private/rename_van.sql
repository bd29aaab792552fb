-- Renames a van together with its territory, because another territory may get the old name.
create or replace function private.rename_van() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_stock_locations set name = new.name where territory_id = new.id;
  return null;
end $$;
