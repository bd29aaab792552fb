-- What a line is picked short by never reaches the store, so the call counts what goes out, whoever picks. Paper raised anew, or brought back to what
-- the order asks, goes out whole.
create or replace function private.count_short_pick() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_goes(new.invoice_id, array[new.visit_line_id]);
  return null;
end $$;
