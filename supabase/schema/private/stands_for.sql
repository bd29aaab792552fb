-- Whoever approves reads which goods it is for, however their line is written.
create or replace function private.stands_for(line rn_account_products) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce((
    select part_no from rn_products
    where id = line.product_id and private.part_of(null, line.part_no, line.distributor_id) <> id::text), line.part_no) $$;
