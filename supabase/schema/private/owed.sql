-- What a call still owes, line by line: `qty` is to be billed or, if `awaited`, to be requested. `free`: documents that don't count as billing
-- anything, for instance because they are about to be rewritten.
-- Parts that no van carries have rules of their own:
--   - The call's open paper bills those that lie with the person who hands over that paper's goods. Those that lie with somebody else count as
--     requested, whichever document billed them before.
--   - Special orders that the store has turned down, without the person who saved the call knowing it, come off the order: they are neither billed
--     nor requested again.
--   - An order that is saved after the store has turned a part down gets this part all the same. Turned-down goods that the rep or the driver still
--     has are billed last, after other arrived goods and after what the call has requested.
--   - A finished call requests no part again, even if its store has turned the part down, or if another call bills what had arrived.
create or replace function private.owed(call uuid, free uuid[] default '{}') returns table (line uuid, part text, qty numeric, awaited boolean)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
  heard constant timestamptz := coalesce(visit.heard_until, visit.updated_at);
  -- For each kind of document that is being rewritten: whether a driver hands over its goods. Without such a document, rep and driver may both still
  -- bill.
  driven constant jsonb := (select jsonb_object_agg(kind, status = 'ordered') from rn_invoices where id = any (free));
  -- Whether the call is finished. `private.reopen` can have it treated as open.
  is_done constant boolean := visit.status = 'complete' and current_setting('fieldhand.reopened', true) is distinct from call::text;
  is_over constant boolean := is_done or exists (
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
      -- Goods that are on paper but lie with somebody else (`away`): what that paper no longer bills is for that person to bring.
      select w.part, coalesce(sum((s).qty) filter (where is_here and not is_away and not is_last), 0) as here,
        coalesce(sum((s).qty) filter (where is_last), 0) as last,
        coalesce(sum((s).qty) filter (where is_away), 0) as away,
        case when bool_or((s).status in ('declined', 'revoked')) then 'infinity' else coalesce(sum((s).qty) filter (where is_asked), 0) end as asked
      from (
        select w.part, w.s, h.is_here, h.is_here and i.id is not null and not private.is_at_hand(w.s, delivered) as is_away,
          h.is_here and i.id is null and t.id is not null as is_last,
          not h.is_here and (is_off
            or (is_over or (w.s).refused_at is null) and ((w.s).visit_id = call or i.id is null and (w.s).status = 'fulfilled'
              or is_done and (w.s).invoiced_at > visit.updated_at)) as is_asked
        from wanted w join (select distinct ordered.part, delivered from ordered where special) o on o.part = w.part
        left join rn_invoices i on i.id = (w.s).invoice_id and i.id <> all (free)
        left join rn_special_order_turndowns t on special_order_id = (w.s).id and t.status in ('requested', 'approved')
        cross join lateral (select coalesce(t.requested_at > heard, false) as is_off) f
        cross join lateral (select coalesce(case when i.id is not null then i.visit_id = call
          else not is_off and (not is_over or (w.s).invoice_id is not null) and private.is_at_hand(w.s, delivered) end, false)
          as is_here offset 0) h) w
      where is_here or is_asked
      group by w.part
    ), billed as (
      select b.part, b.back, sum(b.qty) as qty from private.billed_on(call, free) b group by 1, 2
    ), settled as (
      -- The units of a part are counted through, in the order of its lines. The first `billed` ones are on paper, those up to `ready` are to be
      -- billed, the next `asked` ones are requested already, and the `last` ones are to be billed, too. All units after that are to be requested.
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
