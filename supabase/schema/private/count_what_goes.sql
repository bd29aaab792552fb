-- What of these lines of a call goes out, on all of its paper together. Null where nothing was picked short: then it is what was ordered.
create or replace function private.count_what_goes(document uuid, lines uuid[]) returns void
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
