-- Gives the shelf lines with these part numbers the product that each number means now, because lines are priced by their product. If a number means
-- no product any more, its lines keep the product that they have, because that has only been renumbered.
create or replace function private.link_lines(distributor uuid, numbers text[]) returns void language plpgsql as $$
begin
  with known as materialized (select w.part_no, p.id from unnest(numbers) w (part_no), private.product_of(w.part_no, distributor) p)
  update rn_account_products l set product_id = known.id from known
  where l.distributor_id = distributor and l.part_no = known.part_no and l.product_id is distinct from known.id;
end $$;
