create or replace function private.refuse_length(name text) returns boolean language plpgsql as $$
begin
  raise exception '% can''t hold that much. Shorten it.', private.in_words(name);
end $$;
