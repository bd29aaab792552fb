-- What the same part is: the product, else the one that the written number means, else that number. 12 and 0012 can be two products, so nothing
-- else compares written numbers.
create or replace function private.part_of(product uuid, written text, distributor uuid) returns text language plpgsql stable as $$
begin
  if product is not null then return product; end if;
  return coalesce((select id::text from private.product_of(written, distributor)), private.part_name(null, written));
end $$;
