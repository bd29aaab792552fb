-- Whether a copy for the bank has whoever this number stands with: the others are held back.
create or replace function private.has_card(number text) returns boolean language sql immutable as $$
  select coalesce(number ~ '[1-9]' and number !~ '[^\d\s\u00a0\u2007\u202f-]', false) $$;
