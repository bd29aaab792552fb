-- As `private.shelf_names`, of one store, for a page that adds up its lines.
create or replace function rn_shelf_names(p_account uuid, p_year integer) returns json language sql stable as $$
  select coalesce(json_object_agg(part_no, part), '{}') from private.shelf_names(array[p_account], p_year) $$;
