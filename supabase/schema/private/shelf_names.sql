-- For each spelling of a part that is on the shelves of these stores, or was in that year: the name that all spellings of the part share (`part`).
create or replace function private.shelf_names(stores uuid[], in_year integer) returns table (part_no text, part text) language sql stable as $$
  select w.part_no, private.part_name(c.part_no, w.part_no)
  from (select part_no from rn_shelf_years where account_id = any (stores) and year = in_year
        union select part_no from rn_account_products where account_id = any (stores)) w
  left join private.product_of(w.part_no) c on true $$;
