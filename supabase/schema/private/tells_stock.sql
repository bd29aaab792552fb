-- Sales and what comes back from them don't tell what there is of a part: it has to be put there once, or counted.
create or replace function private.tells_stock(reason text, qty numeric) returns boolean language sql immutable parallel safe as $$
  select reason = 'count' or qty > 0 and reason <> 'return' $$;
