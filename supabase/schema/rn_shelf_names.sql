-- The names of the parts on one store's shelf, by their spellings, as `private.shelf_names` has them. A page needs them to add up the lines of a
-- part.
create or replace function rn_shelf_names(p_account uuid, p_year integer) returns json language sql stable as $$
  select coalesce(json_object_agg(part_no, part), '{}') from private.shelf_names(array[p_account], p_year) $$;
