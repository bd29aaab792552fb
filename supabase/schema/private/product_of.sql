-- The product that a written part number means; no row if there is none, or if the number is ambiguous. `rn_part_canon` is searched by name
-- (`private.part_name`): without that, working out all spellings of the catalog would take a thousand times as long.
create or replace function private.product_of(written text, distributor uuid default private.my_distributor()) returns setof rn_products
language plpgsql stable security definer rows 1 set search_path = public, pg_temp set plan_cache_mode = force_generic_plan as $$
begin
  return query
    select p.* from rn_part_canon c join rn_products p on p.id = c.product_id
    where c.distributor_id = distributor and c.name = private.part_name(null, written) and c.k = private.part_key(written) and not c.ambiguous;
end $$;
