-- The names (`private.part_name`) that the numbers of a part can have. `part`: as `private.part_of` answers it. A search for a part first picks the
-- rows with such a name, and looks up the product only for these. To look it up for every row of a van or a warehouse would take minutes.
create or replace function private.names_of(part text) returns text[] language plpgsql stable as $$
begin
  return array(
    select private.part_name(null, written) from rn_products p, unnest(array[p.part_no, p.part_short]) written where p.id::text = part) || part;
end $$;
