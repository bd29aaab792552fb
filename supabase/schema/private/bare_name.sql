-- A person's name in small letters, for comparing names. Some names from workbooks have a card number or a birth date behind them, which is cut off.
create or replace function private.bare_name(written text) returns text language sql immutable parallel safe as $$
  select lower(btrim(regexp_replace(regexp_replace(regexp_replace(written, '\d.*$', ''), '[\s,;:#/-]+$', ''), '\s+', ' ', 'g'))) $$;
