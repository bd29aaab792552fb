-- Lines stand under written numbers, and are priced by the product that theirs means now. One that means none any more keeps the product it had:
-- that is only called otherwise by now.
create or replace function private.link_lines(distributor uuid, numbers text[]) returns void language plpgsql as $$
begin
  with known as materialized (select w.part_no, p.id from unnest(numbers) w (part_no), private.product_of(w.part_no, distributor) p)
  update rn_account_products l set product_id = known.id from known
  where l.distributor_id = distributor and l.part_no = known.part_no and l.product_id is distinct from known.id;
end $$;
