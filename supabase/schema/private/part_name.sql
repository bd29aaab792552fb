-- The name that all spellings of a part share: the catalogue's, else its own key without leading zeros.
create or replace function private.part_name(catalogued text, written text) returns text language sql immutable parallel safe as $$
  select coalesce(catalogued, regexp_replace(private.part_key(written), '^0+(?=.)', '')) $$;
