-- Ordered anew, a line goes out whole.
create or replace function private.keep_back() returns trigger language plpgsql as $$
begin
  new.qty_back := nullif(greatest(0, least(new.qty_back, coalesce(new.qty_asked, new.qty) - new.qty)), 0);
  return new;
end $$;
