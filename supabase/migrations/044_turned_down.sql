-- With this migration, goods that a store has turned down come off a call's order only when `private.owed` computes what the call still owes. The
-- lines of the order stay as somebody has saved them.
set local check_function_bodies = off;

drop trigger rn_special_order_turndowns_20_order on rn_special_order_turndowns;
drop trigger rn_special_orders_70_finished on rn_special_orders;
drop function private.take_off_order();
drop function private.take_off_finished();

-- How far whoever saved the call had heard of what its store turns down, or is billed elsewhere; a device's own clock can't tell.
alter table rn_visits add heard_until timestamptz;
call private.guard_figures('rn_visits');
-- Until now, turned-down goods were taken off the lines themselves. With this `heard_until`, they don't come off these calls a second time.
update rn_visits v set heard_until = now()
where exists (select from rn_special_order_turndowns t where t.account_id = v.account_id and requested_at > v.updated_at);

-- Trigger: once a store turns down a special order, its open calls may owe nothing more, and are complete then. This runs before the trigger that
-- writes special orders (`private.turndown_effect`), because everybody locks calls first.
create function private.settle_turned_down() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.settle_call(id) from (select id from rn_visits where account_id = new.account_id and status = 'open' order by id) v;
  return null;
end $$;
create trigger rn_special_order_turndowns_25_settle after insert on rn_special_order_turndowns
  for each row execute function private.settle_turned_down();

-- As before. What its store has turned down, or another of its calls bills, is off the order of whoever saved the call and had not heard of that: it
-- is neither billed nor asked for anew. Whoever orders it after that gets it, off the van where it still lies there, once what has come in beside it
-- and what the call has asked for don't do. A finished call asks for none of it anew.
create or replace function private.owed(call uuid, free uuid[] default '{}') returns table (line uuid, part text, qty numeric, awaited boolean)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
  heard constant timestamptz := coalesce(visit.heard_until, visit.updated_at);
  -- By kind whether what is being written anew is a driver's to hand over. Without such paper either may still bill.
  driven constant jsonb := (select jsonb_object_agg(kind, status = 'ordered') from rn_invoices where id = any (free));
  is_over constant boolean := visit.status = 'complete' and current_setting('fieldhand.reopened', true) is distinct from call::text or exists (
    select from rn_invoices i where visit_id = call and i.status <> 'void' and private.is_again(i));
begin
  return query
    with ordered as materialized (
      select l.id, l.sort, l.ordered, private.part_of(l.product_id, l.part_no, l.distributor_id) as part,
        l.ordered > 0 and coalesce(p.special_order, false) and not private.is_thrown_away(visit.account_id) as special,
        (driven ->> case when coalesce(p.oem, '') <> '' then 'oem' else 'product' end)::boolean as delivered
      from rn_visit_lines l left join rn_products p on p.id = l.product_id
      where l.visit_id = call and l.ordered <> 0
    ), wanted as materialized (
      select s, private.part_of(s.product_id, s.part_no, s.distributor_id) as part from rn_special_orders s
      where s.account_id = visit.account_id and exists (select from ordered where special)
    ), special_order as (
      -- Of what is on paper and lies with others the rest is theirs to bring.
      select w.part, coalesce(sum((s).qty) filter (where is_here and not is_away and not is_last), 0) as here,
        coalesce(sum((s).qty) filter (where is_last), 0) as last,
        coalesce(sum((s).qty) filter (where is_away), 0) as away,
        case when bool_or((s).status in ('declined', 'revoked')) then 'infinity' else coalesce(sum((s).qty) filter (where is_asked), 0) end as asked
      from (
        select w.part, w.s, h.is_here, h.is_here and i.id is not null and not private.is_at_hand(w.s, delivered) as is_away,
          h.is_here and i.id is null and t.id is not null as is_last,
          not h.is_here and (is_off
            or (is_over or (w.s).refused_at is null) and ((w.s).visit_id = call or i.id is null and (w.s).status = 'fulfilled')) as is_asked
        from wanted w join (select distinct ordered.part, delivered from ordered where special) o on o.part = w.part
        left join rn_invoices i on i.id = (w.s).invoice_id and i.id <> all (free)
        left join rn_special_order_turndowns t on special_order_id = (w.s).id and t.status in ('requested', 'approved')
        cross join lateral (
          select coalesce(greatest(t.requested_at, case when i.visit_id <> call then (w.s).invoiced_at end) > heard, false) as is_off) f
        cross join lateral (select coalesce(case when i.id is not null then i.visit_id = call
          else not is_off and (not is_over or (w.s).invoice_id is not null) and private.is_at_hand(w.s, delivered) end, false)
          as is_here offset 0) h) w
      where is_here or is_asked
      group by w.part
    ), billed as (
      select b.part, b.back, sum(b.qty) as qty from private.billed_on(call, free) b group by 1, 2
    ), settled as (
      -- Of a part's units, in the order of its lines, `billed` stand on paper, those up to `ready` are to be billed, and those
      -- beyond `asked` to be asked for, but for the `last` ones.
      select o.*, sum(abs(o.ordered)) over (partition by o.part, o.ordered < 0 order by o.sort, o.id) as upto, coalesce(b.qty, 0) as billed,
        case when o.special then greatest(coalesce(b.qty, 0), coalesce(s.here + least(s.away, coalesce(b.qty, 0)), 0)) else 'infinity' end as ready,
        coalesce(s.asked + greatest(0, s.away - coalesce(b.qty, 0)), 0) as asked, coalesce(s.last, 0) as last
      from ordered o left join billed b on b.part = o.part and b.back = (o.ordered < 0) left join special_order s on s.part = o.part
    )
    select s.id, s.part, u.qty, u.awaited
    from settled s
    cross join lateral (values
      (sign(s.ordered) * (greatest(0, least(s.upto, s.ready) - greatest(s.upto - abs(s.ordered), s.billed))
        + greatest(0, least(s.upto, s.ready + s.asked + s.last) - greatest(s.upto - abs(s.ordered), s.ready + s.asked))), false),
      (greatest(0, s.upto - greatest(s.upto - abs(s.ordered), s.ready + s.asked + s.last)), true)) u (qty, awaited)
    where s.special or not u.awaited;
end $$;

-- As before; and the save writes `heard_until`: up to when the page knew what the store had turned down. What the store turns down after that comes
-- off the call's order (`private.owed`).
create or replace function private.save_call(p_visit jsonb, p_lines jsonb, p_seen timestamptz, p_gone uuid[]) returns jsonb language plpgsql as $$
declare
  sent rn_visits := jsonb_populate_record(null::rn_visits, p_visit);
  call rn_visits;
begin
  perform private.check(jsonb_array_length(coalesce(nullif(p_lines, 'null'), '[]')) <= 2000, 'A call has at most 2,000 lines.');
  sent.id := private.standing_call(sent.id);
  sent.account_id := private.standing_store(sent.account_id);
  select * into call from rn_visits where id = sent.id for no key update;
  -- This save has landed before. `visited_by` is compared, too, because somebody else may have saved at the very same moment.
  if call.updated_at = sent.updated_at and call.visited_by is not distinct from sent.visited_by then
    return jsonb_build_object('visit', call, 'newer', null);
  end if;
  if call.updated_at = sent.updated_at or private.is_overtaken(sent.updated_at, call.updated_at) or call.updated_at <> p_seen then
    return jsonb_build_object('visit', call,
      'newer', (select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_visit_lines l where visit_id = call.id),
      'by', case when call.visited_by <> auth.uid() then rn_person_name(call.visited_by) end, 'now', now());
  end if;

  insert into rn_visits (id, distributor_id, account_id, territory_id, visit_date, week_ending, notes, source, status, visited_by,
                         outcome, outcome_reason, updated_at, heard_until)
  values (sent.id, sent.distributor_id, sent.account_id, sent.territory_id, sent.visit_date, sent.week_ending, sent.notes, sent.source,
          sent.status, sent.visited_by, sent.outcome, sent.outcome_reason, sent.updated_at, sent.heard_until)
  -- `distributor_id` isn't written again: it is part of a key that documents refer to. Such an update would wait for a document that is just being
  -- made, and that one waits for this save.
  on conflict (id) do update set
    account_id = sent.account_id, territory_id = sent.territory_id, visit_date = sent.visit_date, week_ending = sent.week_ending,
    notes = sent.notes, source = sent.source, status = sent.status, visited_by = sent.visited_by,
    outcome = sent.outcome, outcome_reason = sent.outcome_reason, updated_at = sent.updated_at,
    unread = coalesce(sent.unread, rn_visits.unread),
    -- An older page sends no `heard_until`: it knows of nothing that has happened since the call was last saved.
    heard_until = coalesce(greatest(sent.heard_until, rn_visits.heard_until), rn_visits.updated_at)
  returning * into call;

  delete from rn_visit_lines
  where visit_id = call.id and id not in (select id from jsonb_populate_recordset(null::rn_visit_lines, p_lines))
    -- A line that somebody else has added meanwhile stays, unless this save has a line for the same part.
    and (p_gone is null or id = any (p_gone) or part_no in (select part_no from jsonb_populate_recordset(null::rn_visit_lines, p_lines)));
  perform private.write_rows('rn_visit_lines', (
    select jsonb_agg(l || jsonb_build_object('distributor_id', call.distributor_id, 'visit_id', call.id))
    from jsonb_array_elements(p_lines) l), 'id');
  return jsonb_build_object('visit', call, 'newer', null);
end $$;

-- Takes goods that the store has turned down off the lines of a call that is about to be merged. Until then, only `private.owed` leaves them out, by
-- the call's `heard_until`. The merged call has lines of several calls, but only one `heard_until`.
create function private.take_off(call uuid) returns void language plpgsql as $$
declare
  owed constant jsonb := (select jsonb_object_agg(line, qty) from (select line, sum(qty) as qty from private.owed(call) group by line) o);
begin
  update rn_visits set heard_until = now() where id = call;
  update rn_visit_lines set ordered = ordered - (o.qty - (owed ->> line::text)::numeric)
  from (select line, sum(qty) as qty from private.owed(call) group by line) o
  where id = line and o.qty > (owed ->> line::text)::numeric;
end $$;

-- As before; and goods that the store has turned down stay off the order (`private.take_off`).
create or replace function rn_visit_merge(p_kept uuid, p_others uuid[]) returns jsonb language plpgsql as $$
declare
  answer jsonb;
begin
  -- If somebody else has merged this call into another one meanwhile, that one is kept.
  p_kept := private.standing_call(p_kept);
  p_others := array_remove(p_others, p_kept);
  perform private.enter_store((select account_id from rn_visits where id = p_kept));
  perform private.lock_call(id) from (select unnest(p_others || p_kept) as id order by 1) c;
  p_others := array(select id from unnest(p_others) with ordinality o (id, nth) join rn_visits using (id) order by nth);
  if p_others = '{}' then return jsonb_build_object('visit', (select to_jsonb(v) from rn_visits v where id = p_kept)); end if;
  perform private.check(not exists (select from rn_invoices where visit_id = any (p_others) and status <> 'void'),
    'A document was raised on one of them meanwhile.');
  perform private.take_off(id) from unnest(p_kept || p_others) id;

  with line as (
    select l.id, visit_id, row_number() over (
      partition by private.part_of(product_id, part_no, distributor_id)
      order by array_position(p_kept || p_others, visit_id), sort, l.id) as nth
    from rn_visit_lines l where visit_id = any (p_kept || p_others)
  ), moving as (
    update rn_visit_lines l set visit_id = p_kept from line where line.id = l.id and line.visit_id <> p_kept and nth = 1 returning l.id
  )
  select jsonb_build_object('moved', (select count(*) from moving), 'dropped', count(*) filter (where visit_id <> p_kept and nth > 1))
  into answer from line;

  -- With a later `updated_at`, pages that have the call open notice that more has come onto it. It is only a millisecond later, so a draft of the
  -- call still counts as newer. Later saves of the other calls go here (`private.take_along`).
  update rn_visits kept set updated_at = updated_at + interval '1 millisecond',
    notes = (select string_agg(btrim(v.notes), e'\n' order by array_position(p_kept || p_others, v.id))
             from rn_visits v where v.id = any (p_kept || p_others) and btrim(v.notes) <> '')
  where id = p_kept;
  perform private.check(found, 'That store is outside your reach.');
  perform private.take_along(p_kept, p_others);
  delete from rn_visits where id = any (p_others);
  answer := answer || jsonb_build_object('followed', private.follow_call(p_kept));
  return answer || jsonb_build_object('visit', (select v from rn_visits v where id = p_kept));
end $$;

-- Whether a call owes something that a document like `paper` could bill: one of the same kind, and handed over by the same person, rep or driver. A
-- special order counts only if that person has the goods, and if the store hasn't turned it down since the call was saved.
-- `beside`: true if the call has an open delivery. Then only goods that a driver can't bring count.
create or replace function private.is_owed(call uuid, paper rn_invoices, beside boolean default false) returns boolean language plpgsql stable as $$
begin
  return exists (
    select from private.order_of(call) o left join rn_products p on p.id = o.product_id
    where (o.kind, o.product_kind) = (paper.kind, coalesce(paper.product_kind, 'product'))
      and case when p.special_order is not true or o.qty < 0 or private.is_thrown_away(paper.account_id) then not beside else exists (
        select from rn_special_orders s
        where s.account_id = paper.account_id and s.invoice_id is null and private.is_at_hand(s, paper.status is not distinct from 'ordered')
          and not exists (
            select from rn_special_order_turndowns t join rn_visits v on v.id = call and t.requested_at > coalesce(v.heard_until, v.updated_at)
            where special_order_id = s.id and t.status = 'requested')
          and not (beside and private.is_at_hand(s, true)) and private.part_of(s.product_id, s.part_no, s.distributor_id) = o.part) end);
end $$;

-- As before. While a store's wish to turn a special order down waits for approval, the special order counts as lying with somebody else, so that the
-- document bills others first.
create or replace function private.carry_special_orders(document uuid, going boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  d record;
begin
  select i.distributor_id, i.account_id, visit_id, i.status = 'ordered' as delivered, coalesce(carried_by_rep, false) as carried into d
  from rn_invoices i left join rn_visits v on v.id = visit_id where i.id = document;
  if not exists (select from rn_special_orders where account_id = d.account_id
                 and (invoice_id = document or invoice_id is null and status = 'fulfilled' and refused_at is null)) then return; end if;

  with line as (
    select i.id as carrier, i.created_at, p.part, sum(l.qty) as qty,
      case when i.status in ('issued', 'signed') or i.delivered_at is not null then coalesce(i.delivered_at, i.created_at) end as gone_at
    from rn_invoices i
    join rn_invoice_lines l on l.invoice_id = i.id and l.qty > 0
    cross join lateral (select private.part_of(l.product_id, l.part_no, l.distributor_id) as part) p
    where (i.id = document and not going or i.id <> document and i.visit_id = d.visit_id) and i.status <> 'void'
    group by i.id, p.part
  ), waiting as (
    select o.id, o.invoice_id, o.qty, o.fulfilled_at, p.part, lies_there, coalesce(sum(o.qty) over (
             partition by p.part order by lies_there desc, o.invoice_id is null, o.fulfilled_at, o.id
             rows between unbounded preceding and 1 preceding), 0) as before
    from rn_special_orders o
    cross join lateral (select private.part_of(o.product_id, o.part_no, o.distributor_id) as part) p
    left join rn_special_order_turndowns t on special_order_id = o.id and t.status = 'requested'
    cross join lateral (select private.is_at_hand(o, d.delivered) as is_with_him offset 0) h
    cross join lateral (select is_with_him and t.id is null as lies_there) w
    where o.account_id = d.account_id and (o.invoice_id = document
      -- Arrived special orders that are on no document yet. If this document bills their part, it fills them even when their goods lie with somebody
      -- else: otherwise the store would be billed for these, too. Left out are goods in the warehouse that are still to come onto a van with a load,
      -- unless the rep has taken over the call's delivery from a driver.
      or o.invoice_id is null and o.status = 'fulfilled' and o.refused_at is null
        and (is_with_him or o.van_id is not null or d.carried or private.is_at_hand(o)))
  ), settled as (
    select w.id, case
      when here.part is not null then case when w.invoice_id = document and lies_there or w.before < here.qty then document end
      when w.invoice_id = document then (
        select carrier from line l
        where l.part = w.part and (gone_at is null or w.fulfilled_at < gone_at and w.before + w.qty <= l.qty - (
          select coalesce(sum(o.qty), 0) from rn_special_orders o
          where o.invoice_id = carrier and private.part_of(o.product_id, o.part_no, o.distributor_id) = w.part))
        order by created_at, carrier limit 1)
    end as carrier
    from waiting w left join line here on here.carrier = document and here.part = w.part
  )
  update rn_special_orders o set invoice_id = s.carrier, invoiced_at = case when s.carrier is not null then now() end
  from settled s
  where o.id = s.id and o.invoice_id is distinct from s.carrier and (o.invoice_id is null or o.invoice_id = document);

  perform private.trim_opened_calls(d.account_id, array(
    select private.part_of(product_id, part_no, distributor_id) from rn_special_orders where invoice_id = document), d.visit_id);
end $$;
