create or replace function private.refuse_figure(name text, written text) returns boolean language plpgsql as $$
begin
  raise exception '% can''t be right: %. Check it.', private.in_words(name), left(written, 24);
end $$;
