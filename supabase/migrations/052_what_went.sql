-- What a store got is written on each line of a call (`delivered`). The store's history, its shelf and its usual orders all go by this one figure.
drop trigger rn_invoice_lines_40_short_insert on rn_invoice_lines;
drop trigger rn_invoice_lines_40_short_update on rn_invoice_lines;
drop function private.count_short_picks();
drop function private.count_what_goes(uuid, uuid[]);

-- Writes on each line of a call what the store got (`delivered`), or null if that is just what was ordered. For a finished call with paper, it is
-- what the paper brought. Otherwise it is the order, less what was picked short or only requested as a special order, but at least what the paper
-- bills.
create function private.count_what_went(call uuid) returns void
language plpgsql security definer set search_path = public, pg_temp set plan_cache_mode = force_generic_plan as $$
declare
  is_over constant boolean := exists (select from rn_visits where id = call and status = 'complete') and exists (select from rn_invoices where visit_id = call);
begin
  with line as materialized (
    select id, part, coalesce(ordered, 0) as ordered, row_number() over (partition by part order by sort, id) as nth
    from (select *, private.part_of(product_id, part_no, distributor_id) as part from rn_visit_lines where visit_id = call) l
  ), goods as materialized (
    -- A document may name a line of the call that a later save has replaced. Then its goods count for the call's first line with the same part.
    select v.id as line, case when v.id is null then private.part_of(l.product_id, l.part_no, l.distributor_id) end as part,
      l.qty as came, coalesce(l.qty_asked, l.qty) - l.qty as missing
    from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id left join line v on v.id = l.visit_line_id
    where i.visit_id = call and i.status <> 'void'
    union all
    select null, private.part_of(product_id, part_no, distributor_id), 0, qty from rn_special_orders where visit_id = call
  )
  update rn_visit_lines v set delivered = nullif(s.went, s.ordered)
  from (
    select id, ordered, case when is_over then came when ordered < 0 then least(came, ordered) else greatest(came, ordered - missing) end as went
    from (
      select l.id, l.ordered, coalesce(sum(came), 0) as came, coalesce(sum(missing), 0) as missing
      from line l left join goods g on g.line = l.id or g.part = l.part and l.nth = 1
      group by l.id, l.ordered) l) s
  where v.id = s.id and v.delivered is distinct from nullif(s.went, s.ordered);
end $$;

-- As before. This also writes on the call's lines what the store got (`private.count_what_went`).
create or replace function private.settle_call(call uuid, was_taken_off boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  visit rn_visits;
  says text;
begin
  -- The call is locked before its paper is read. So if two documents are submitted at once, the second sees the first.
  select * into visit from rn_visits where id = call for no key update;
  -- A call that was closed without a sale is open again if the store has bought something by now, or waits for a credit.
  if visit.outcome is not null and private.has_bought(call) then
    visit.outcome := null; visit.outcome_reason := null; visit.status := 'open';
  end if;
  says := coalesce(private.status_by_paper(call), case when not was_taken_off then visit.status when visit.outcome = 'no_sale' then 'complete' else 'open' end);
  update rn_visits set status = says, outcome = visit.outcome, outcome_reason = visit.outcome_reason
  where id = call and (status, outcome) is distinct from (says, visit.outcome);
  perform private.count_what_went(call);
end $$;

-- Trigger that counts again what a store got when a line of its document was picked short, because the missing goods never reach it. For all
-- other lines, `private.settle_call` does that.
create or replace function private.count_short_pick() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_went(visit_id) from rn_invoices where id = new.invoice_id and visit_id is not null;
  return null;
end $$;
create trigger rn_invoice_lines_40_short_insert after insert on rn_invoice_lines
  for each row when (new.qty_asked is not null) execute function private.count_short_pick();
create trigger rn_invoice_lines_40_short_update after update on rn_invoice_lines
  for each row when (coalesce(old.qty_asked, new.qty_asked) is not null and (old.qty, old.qty_asked) is distinct from (new.qty, new.qty_asked))
  execute function private.count_short_pick();

-- Trigger that counts again what a store got when a page changes the status of its call, for instance when somebody closes a call whose documents are
-- all void. When documents change, `private.settle_call` does that.
create function private.count_closed_call() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_went(new.id);
  return null;
end $$;
create trigger rn_visits_50_went after update on rn_visits for each row
  when (old.status <> new.status and private.from_page()) execute function private.count_closed_call();

-- As before. The quantities are what the stores got, not what they had ordered.
create or replace function rn_load_previous(p_accounts uuid[]) returns jsonb
language sql stable set search_path = public, pg_temp as $$
  with ordered as materialized (
    select v.account_id, v.visit_date, v.created_at, l.id, l.part_no, coalesce(l.delivered, l.ordered) as qty, not private.is_driven(v.account_id) as mine
    from rn_visits v
    join rn_visit_lines l on l.visit_id = v.id and coalesce(l.delivered, l.ordered) > 0
    where v.account_id = any (p_accounts)
  ),
  spelling as materialized (
    select w.part_no, private.part_name(c.part_no, w.part_no) as part
    from (select distinct part_no from ordered) w
    left join private.product_of(w.part_no) c on true
  ),
  ranked as (
    select *, row_number() over (partition by part order by mine desc, visit_date desc, created_at desc, id) as nth,
           count(*) filter (where mine) over (partition by part) as n, coalesce(sum(qty) filter (where mine) over (partition by part), 0) as total
    from ordered join spelling using (part_no)
  )
  select coalesce(jsonb_agg(jsonb_build_object(
    'raw', part_no, 'qty', qty, 'when', visit_date, 'account_id', account_id, 'mine', mine, 'n', n, 'total', total) order by part), '[]')
  from ranked where nth = 1 $$;

-- Counts again what stores got on calls of earlier versions: those with special orders, and those whose lines add up to something else than their
-- paper.
select private.count_what_went(visit_id)
from (
  select visit_id from rn_special_orders where visit_id is not null
  union
  select visit_id
  from (select visit_id, coalesce(sum(qty) filter (where status <> 'void'), 0) as billed from rn_invoices left join rn_invoice_totals on invoice_id = id
        where visit_id is not null group by visit_id) i
  join (select visit_id, coalesce(sum(coalesce(delivered, ordered)), 0) as told from rn_visit_lines group by visit_id) l using (visit_id)
  where billed <> told) c;
