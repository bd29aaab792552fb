create or replace function private.in_words(name text) returns text language sql immutable as $$
  select upper(left(words, 1)) || substr(words, 2) from replace(replace(name, 'qty', 'quantity'), '_', ' ') words $$;
