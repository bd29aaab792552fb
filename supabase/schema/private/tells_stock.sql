-- Whether a movement tells how much of a part a place has: a count does, and so do goods that are put there. Sales and returns don't.
create or replace function private.tells_stock(reason text, qty numeric) returns boolean language sql immutable parallel safe as $$
  select reason = 'count' or qty > 0 and reason <> 'return' $$;
