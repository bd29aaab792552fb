-- For a figure that was changed from `was` to `became`, and has been changed again since: its name and the present figure (`stands`), such as
-- "advisor $3.00". Else null.
create or replace function private.figure_kept(label text, was numeric, became numeric, stands numeric) returns text
language sql immutable parallel safe as $$
  select case when was is distinct from became and stands is distinct from became then label || ' ' || private.money(stands) end $$;
