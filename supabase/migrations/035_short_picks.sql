-- New paper tells its call what it bills short of the order once, and not line by line: each line so told counts the whole call anew.
create function private.count_short_picks() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_visit_lines l set delivered = w.goes
  from (select distinct on (visit_line_id) visit_line_id, account_id, case when qty_asked is not null then qty end as goes
        from written where visit_line_id is not null order by visit_line_id, sort desc, id) w
  where l.id = w.visit_line_id and l.account_id = w.account_id and l.delivered is distinct from w.goes;
  return null;
end $$;
drop trigger rn_invoice_lines_40_short_insert on rn_invoice_lines;
create trigger rn_invoice_lines_40_short_insert after insert on rn_invoice_lines referencing new table as written
  for each statement execute function private.count_short_picks();
