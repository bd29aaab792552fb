-- A part number as `rn_part_canon` keys it: capitals, without any white space.
create or replace function private.part_key(written text) returns text language sql immutable parallel safe as $$
  select upper(regexp_replace(coalesce(written, ''), '[\s\u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff]+', '', 'g')) $$;
