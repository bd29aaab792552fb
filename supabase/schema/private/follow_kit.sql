-- A part in a kit belongs to the kit's distributor. A new one comes last in the kit's list, unless it has a `position`.
create or replace function private.follow_kit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.distributor_id := coalesce((select distributor_id from rn_products where id = new.parent_id), new.distributor_id);
  new.position := coalesce(new.position, (select max(position) + 1 from rn_product_components where parent_id = new.parent_id), 0);
  return new;
end $$;
