-- Renumbers shelf lines whose part number was taken by a new product: they get the number of their own product, so that they stay with it. A line is
-- left out if its store already has another one for this product.
create or replace function private.keep_lines(distributor uuid, numbers text[]) returns void language plpgsql as $$
begin
  with known as materialized (select w.part_no, p.id from unnest(numbers) w (part_no), private.product_of(w.part_no, distributor) p)
  update rn_account_products l set part_no = p.part_no from known, rn_products p
  where l.distributor_id = distributor and l.part_no = known.part_no and p.id = l.product_id and p.id <> known.id
    and not exists (
      select from rn_account_products o where o.account_id = l.account_id and o.id <> l.id and (o.product_id = p.id or o.part_no = p.part_no));
end $$;
