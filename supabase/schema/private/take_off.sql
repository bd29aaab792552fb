-- Takes goods that the store has turned down off the lines of a call that is about to be merged. Until then, only `private.owed` leaves them out, by
-- the call's `heard_until`. The merged call has lines of several calls, but only one `heard_until`.
create or replace function private.take_off(call uuid) returns void language plpgsql as $$
declare
  owed constant jsonb := (select jsonb_object_agg(line, qty) from (select line, sum(qty) as qty from private.owed(call) group by line) o);
begin
  update rn_visits set heard_until = now() where id = call;
  update rn_visit_lines set ordered = ordered - (o.qty - (owed ->> line::text)::numeric)
  from (select line, sum(qty) as qty from private.owed(call) group by line) o
  where id = line and o.qty > (owed ->> line::text)::numeric;
end $$;
