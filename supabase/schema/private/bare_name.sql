-- Workbooks left card numbers and birth dates behind some names.
create or replace function private.bare_name(written text) returns text language sql immutable parallel safe as $$
  select lower(btrim(regexp_replace(regexp_replace(regexp_replace(written, '\d.*$', ''), '[\s,;:#/-]+$', ''), '\s+', ' ', 'g'))) $$;
