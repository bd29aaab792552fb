-- Whether a person with this card number is on the lists for the bank. They leave out people without one: a card number has only digits, blanks and
-- hyphens, and not just zeros.
create or replace function private.has_card(number text) returns boolean language sql immutable as $$
  select coalesce(number ~ '[1-9]' and number !~ '[^\d\s\u00a0\u2007\u202f-]', false) $$;
