-- The name that all spellings of a part share. That is `catalogued`, the product's number in the catalog. If this is null, it is the `written` number
-- in capitals, without white space and leading zeros.
create or replace function private.part_name(catalogued text, written text) returns text language sql immutable parallel safe as $$
  select coalesce(catalogued, regexp_replace(private.part_key(written), '^0+(?=.)', '')) $$;
