-- "advisor $3.00", where an approval changed the figure and somebody has set it anew since.
create or replace function private.figure_kept(label text, was numeric, became numeric, stands numeric) returns text
language sql immutable parallel safe as $$
  select case when was is distinct from became and stands is distinct from became then label || ' ' || private.money(stands) end $$;
