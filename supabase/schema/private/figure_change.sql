-- A change of a figure in words, such as "advisor $2.00 → $2.50". Null if the figure stays as it is.
create or replace function private.figure_change(label text, was numeric, becomes numeric) returns text language sql immutable parallel safe as $$
  select case when was is distinct from becomes then label || ' ' || private.money(was) || ' → ' || private.money(becomes) end $$;
