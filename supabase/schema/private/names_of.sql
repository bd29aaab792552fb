create or replace function private.names_of(part text) returns text[] language plpgsql stable as $$
begin
  return array(
    select private.part_name(null, written) from rn_products p, unnest(array[p.part_no, p.part_short]) written where p.id::text = part) || part;
end $$;
