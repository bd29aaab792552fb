-- An arrived special order is billed by whoever has it: the rep has what lies on his van, a delivery what lies in the building. Of a part that every
-- shelf has each of them hands over his own, and the store is served all the same.
set local check_function_bodies = off;

-- Whether it lies with whoever hands over: on the van that serves its store, or in the building, on no ticket, for a driver. Without `delivered` either
-- will do. What was sold without signal was on the van whose seal it brings. The page has the same rule in `requests/known.ts`.
drop function private.is_at_hand(rn_special_orders);
create function private.is_at_hand(special rn_special_orders, delivered boolean default null) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return special.status = 'fulfilled' and special.refused_at is null
    and (delivered is not true and (special.van_id is not distinct from private.van_of(special.account_id)
        or exists (select from rn_stock_locations where id = special.van_id and territory_id = private.giving_territory(null, special.account_id)))
      or delivered is not false and special.van_id is null and special.loaded_at is null
        and (delivered or private.is_driven_to(special.account_id)));
end $$;

-- What a call still owes, line by line. Of what no van carries its open paper bills what lies with whoever hands that paper's goods over.
create or replace function private.owed(call uuid, free uuid[] default '{}') returns table (line uuid, part text, qty numeric, awaited boolean)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
  -- By kind whether what is being written anew is a driver's to hand over. Without such paper either may still bill.
  driven constant jsonb := (select jsonb_object_agg(kind, status = 'ordered') from rn_invoices where id = any (free));
  is_over constant boolean := visit.status = 'complete' or exists (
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
      select w.part, coalesce(sum((s).qty) filter (where is_here), 0) as here,
        case when bool_or((s).status in ('declined', 'revoked')) then 'infinity' else coalesce(sum((s).qty) filter (where is_asked), 0) end as asked
      from (
        select w.part, w.s, h.is_here,
          not h.is_here and ((w.s).visit_id = call or i.id is null and (w.s).status = 'fulfilled' and (w.s).refused_at is null) as is_asked
        from wanted w join (select distinct ordered.part, delivered from ordered where special) o on o.part = w.part
        left join rn_invoices i on i.id = (w.s).invoice_id
        cross join lateral (select coalesce(case when i.id is null then not is_over and private.is_at_hand(w.s, delivered)
          when i.id = any (free) then private.is_at_hand(w.s, delivered) else i.visit_id = call end, false) as is_here offset 0) h) w
      where is_here or is_asked
      group by w.part
    ), billed as (
      select b.part, b.back, sum(b.qty) as qty from private.billed_on(call, free) b group by 1, 2
    ), settled as (
      -- Of a part's units, in the order of its lines, `billed` stand on paper, those up to `ready` are to be billed, and those
      -- beyond `asked` to be asked for.
      select o.*, sum(abs(o.ordered)) over (partition by o.part, o.ordered < 0 order by o.sort, o.id) as upto, coalesce(b.qty, 0) as billed,
        case when o.special then greatest(coalesce(b.qty, 0), coalesce(s.here, 0)) else 'infinity' end as ready, coalesce(s.asked, 0) as asked
      from ordered o left join billed b on b.part = o.part and b.back = (o.ordered < 0) left join special_order s on s.part = o.part
    )
    select s.id, s.part, u.qty, u.awaited
    from settled s
    cross join lateral (values
      (sign(s.ordered) * greatest(0, least(s.upto, s.ready) - greatest(s.upto - abs(s.ordered), s.billed)), false),
      (greatest(0, s.upto - greatest(s.upto - abs(s.ordered), s.ready + s.asked)), true)) u (qty, awaited)
    where s.special or not u.awaited;
end $$;

-- Of the special orders of a part a line serves those first that lie with whoever hands it over.
create or replace function private.carry_special_orders(document uuid, going boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  d record;
  opened uuid[];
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
    cross join lateral (select private.is_at_hand(o, d.delivered) as lies_there offset 0) h
    where o.account_id = d.account_id and (o.invoice_id = document
      -- Its store's calls have it on their order once it lies on a van, whichever that is, and those that were taken over from a driver, too.
      or o.invoice_id is null and o.status = 'fulfilled' and o.refused_at is null
        and (o.van_id is not null or d.carried or private.is_at_hand(o)))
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

  -- The call that was opened for them would ask for them anew, unless somebody has worked on it since.
  with special_order as (
    select o.invoice_id, o.qty, private.part_of(o.product_id, o.part_no, o.distributor_id) as part
    from rn_special_orders o where o.account_id = d.account_id and o.status = 'fulfilled' and o.refused_at is null
  ), gone as (
    update rn_visit_lines l set ordered = nullif(least(l.ordered, (select coalesce(sum(qty), 0) from special_order where part = p.part and invoice_id is null)), 0)
    from rn_visits v, (select distinct part from special_order where invoice_id = document) p
    where v.id = l.visit_id and v.account_id = d.account_id and v.id is distinct from d.visit_id
      and v.status = 'open' and v.source = 'app' and v.visited_by is null
      and private.part_of(l.product_id, l.part_no, l.distributor_id) = p.part
    returning l.visit_id
  )
  select array_agg(visit_id) into opened from gone;
  delete from rn_visits v
  where id = any (opened) and not exists (select from rn_visit_lines where visit_id = v.id and ordered is not null)
    and not exists (select from rn_invoices where visit_id = v.id);
end $$;

-- What a document takes from the place that gives its goods: all that it says, wherever special orders lie.
create or replace function private.given_by(place uuid, document uuid) returns table (product_id uuid, part_no text, part text, qty numeric)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  select i.product_id,
    -- The catalogue is asked only about the few that differ: as a join's condition it would be for every line.
    case when p.part_no <> i.part_no and private.part_of(null, i.part_no, i.distributor_id) <> p.id::text then p.part_no else i.part_no end,
    private.part_of(i.product_id, i.part_no, i.distributor_id), i.qty
  from rn_invoice_lines i left join rn_products p on p.id = i.product_id
  where i.invoice_id = document and i.qty <> 0;
end $$;

-- Goods leave as they are handed over: the rep's from his van, a driver's from the building. Only where there is no such place do special orders come
-- from where they lie.
create or replace function private.move_stock() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
  van uuid;
begin
  if new.status = 'void' then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
    select distributor_id, location_id, product_id, part_no, -qty, 'return', invoice_id, auth.uid() from rn_stock_moves where invoice_id = new.id;
    return null;
  end if;
  if (old.status, new.status) not in (('draft', 'issued'), ('ordered', 'signed'))
    -- It may be signed again.
    or exists (select from rn_stock_moves where invoice_id = new.id) then return null; end if;

  select id into place from rn_stock_locations
  where active and case new.status when 'issued' then territory_id = new.territory_id else kind = 'warehouse' and distributor_id = new.distributor_id end;
  perform private.serve_special_orders(new.id);
  -- The store has got them off this shelf. What was set aside elsewhere is anybody's.
  van := case new.status when 'issued' then place end;
  update rn_special_orders set van_id = van, loaded_at = null where invoice_id = new.id and place is not null and van_id is distinct from van;
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
  with moved as (
    select place as lies, product_id, part_no, qty from private.given_by(place, new.id)
    where new.kind <> 'oem' or private.stock_of(place, part, new.distributor_id) is not null
    union all
    select coalesce(o.van_id, w.id), p.id, coalesce(p.part_no, o.part_no), o.qty
    from rn_special_orders o
    left join rn_stock_locations w on w.distributor_id = o.distributor_id and w.kind = 'warehouse' and w.active
    left join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
    where o.invoice_id = new.id and place is null
  )
  select new.distributor_id, lies, product_id, part_no, -qty, case new.kind when 'credit' then 'return' else 'sale' end, new.id, auth.uid()
  from moved where lies is not null and qty <> 0;
  return null;
end $$;

-- With its paper the goods are another's to hand over.
create trigger rn_invoices_56_specials after update on rn_invoices for each row
  when (old.status = 'draft' and new.status = 'ordered') execute function private.release_special_orders();

-- What a rep takes over from a driver comes to his van.
create function private.load_carried() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.send_special_order(o.id) from rn_special_orders o
  where account_id = new.account_id and status = 'fulfilled' and invoice_id is null and private.is_set_aside(o)
    and not exists (select from rn_special_order_turndowns t where t.special_order_id = o.id and t.status = 'requested');
  return null;
end $$;
create trigger rn_visits_40_carried after update on rn_visits for each row
  when (new.carried_by_rep and not old.carried_by_rep) execute function private.load_carried();

create or replace function rn_suggest_load(p_territory uuid, p_from date, p_days integer, p_pct numeric, p_ticket uuid default null) returns jsonb
language sql stable set search_path = public, pg_temp as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'part_no', part_no, 'committed', committed, 'forecast', forecast, 'on_hand', on_hand, 'case_qty', case_qty,
    'why', concat_ws(' · ',
      case when committed > 0 then format('%s ordered on %s call%s', trim_scale(committed), orders, case when orders > 1 then 's' end) end,
      case when forecast > 0 then format('%s expected on %s call%s ahead', trim_scale(forecast), calls, case when calls > 1 then 's' end) end,
      case when on_hand <> 0 then format('%s on the van', trim_scale(on_hand)) end,
      case when coming > 0 then format('%s on a ticket that waits', trim_scale(coming)) end),
    'load_qty', private.load_qty(need, case_qty)) order by part_no), '[]')
  from private.load_demand(p_territory, p_from, p_days, p_pct)
  left join (
    select coalesce(p.part_no, private.part_name(null, l.part_no)) as part_no, sum(coalesce(l.qty_received, l.qty_requested)) as coming
    from rn_stock_locations v
    join rn_stock_docs d on d.location_id = v.id and d.kind = 'load' and d.status = 'draft' and d.id is distinct from p_ticket
    join rn_stock_doc_lines l on l.stock_doc_id = d.id
      -- What comes for a store beside its call is nobody's stock; a call that was taken over from a driver has ordered it.
      and (l.special_order_id is null or exists (
        select from rn_special_orders o join rn_visits c on c.account_id = o.account_id and c.status = 'open' and c.carried_by_rep
        where o.id = l.special_order_id))
    left join private.product_of(l.part_no) p on true
    where v.territory_id = p_territory
    group by 1
  ) t using (part_no),
  lateral (select committed + forecast - greatest(on_hand, 0) - coalesce(coming, 0) as need) n
  where need > 0 $$;
