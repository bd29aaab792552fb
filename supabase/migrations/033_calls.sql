-- What a call still owes: the parts that are ordered, but neither billed nor requested, each with `part_no` and `qty`. A call may owe something
-- although all of its paper is signed.
create function rn_call_owes(p_visit uuid) returns jsonb language sql stable as $$
  select coalesce(jsonb_agg(jsonb_build_object('part_no', l.part_no, 'qty', o.qty) order by l.sort, l.id), '[]')
  from private.owed(p_visit) o join rn_visit_lines l on l.id = o.line where o.qty <> 0 $$;

-- How many parts each store's shelf has. The Visits list shows only this number, so it doesn't read the shelves themselves.
create view rn_shelf_sizes with (security_invoker = true) as
select account_id, count(*)::integer as lines from rn_account_products where active group by account_id;

-- What of these lines of a call goes out, on all of its paper together. Null where nothing was picked short: then it is what was ordered.
create function private.count_what_goes(document uuid, lines uuid[]) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_visit_lines v set delivered = w.goes
  from (
    select l.visit_line_id as id, l.account_id, case when bool_or(l.qty_asked is not null) then sum(l.qty) end as goes
    from rn_invoice_lines l
    where l.visit_line_id = any (lines) and l.invoice_id in (
      select document
      union all
      select id from rn_invoices where visit_id = (select visit_id from rn_invoices where id = document) and status <> 'void')
    group by 1, 2) w
  where v.id = w.id and v.account_id = w.account_id and v.delivered is distinct from w.goes;
end $$;

create or replace function private.count_short_pick() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_goes(new.invoice_id, array[new.visit_line_id]);
  return null;
end $$;

-- New paper tells its call what it bills short of the order once, and not line by line: each line so told counts the whole call anew.
create function private.count_short_picks() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_goes(invoice_id, array_agg(visit_line_id)) from written where visit_line_id is not null group by invoice_id;
  return null;
end $$;
drop trigger rn_invoice_lines_40_short_insert on rn_invoice_lines;
create trigger rn_invoice_lines_40_short_insert after insert on rn_invoice_lines referencing new table as written
  for each statement execute function private.count_short_picks();
