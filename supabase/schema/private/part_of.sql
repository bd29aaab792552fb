-- What identifies a part, so that lines about the same part can be matched: the id of its product or, if there is none, the name of its number
-- (`private.part_name`). `product`: null if the line doesn't name its product; then the `written` number tells which one it is.
-- Use this wherever parts are compared. Their numbers alone can't tell, because 12 and 0012 may be one product or two.
create or replace function private.part_of(product uuid, written text, distributor uuid) returns text language plpgsql stable as $$
begin
  if product is not null then return product; end if;
  return coalesce((select id::text from private.product_of(written, distributor)), private.part_name(null, written));
end $$;
