-- The part number that a request shows for a line of the shelf. It's the line's own number, unless that doesn't lead to the line's product. Then it's
-- the product's number, so that the approver knows which goods the request is for.
create or replace function private.stands_for(line rn_account_products) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce((
    select part_no from rn_products
    where id = line.product_id and private.part_of(null, line.part_no, line.distributor_id) <> id::text), line.part_no) $$;
