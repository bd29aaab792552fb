-- Of two who change its contents neither knows whether any will be left.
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
