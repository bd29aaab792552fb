-- New paper tells its call what it bills short of the order once, and not line by line: each line so told counts the whole call anew.
create or replace function private.count_short_picks() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_goes(invoice_id, array_agg(visit_line_id)) from written where visit_line_id is not null group by invoice_id;
  return null;
end $$;
