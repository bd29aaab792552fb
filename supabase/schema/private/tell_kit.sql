-- A product is a kit (`is_kit`) as long as it contains parts. The database writes that: if two people change the contents at once, neither of their
-- pages knows whether any are left.
create or replace function private.tell_kit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  kit constant uuid := coalesce(new.parent_id, old.parent_id);
  has_parts constant boolean := exists (select from rn_product_components where parent_id = kit);
begin
  if exists (select from rn_products where id = kit and is_kit <> has_parts) then
    update rn_products set is_kit = has_parts where id = kit;
  end if;
  return null;
end $$;
