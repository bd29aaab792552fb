-- Trigger for `qty_back`, the units of a line that were pulled and come back to the warehouse. No more can come back than the line is short by, so
-- none do once the line goes out in full again.
create or replace function private.keep_back() returns trigger language plpgsql as $$
begin
  new.qty_back := nullif(greatest(0, least(new.qty_back, coalesce(new.qty_asked, new.qty) - new.qty)), 0);
  return new;
end $$;
