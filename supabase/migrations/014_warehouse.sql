-- What the vans need for the calls ahead, the warehouse's two queues, and what the distributor buys from the supplier.
set local check_function_bodies = off;

-- What the calls of a territory need, part by part: open orders in full, and what the planned calls usually take beyond them. Of the stores that its
-- van serves, or of those that a driver brings their goods.
create function private.load_demand(p_territory uuid, p_from date, p_days integer, p_pct numeric, p_driven boolean default false)
returns table (part_no text, description text, case_qty integer, committed numeric, orders bigint, forecast numeric, calls numeric, on_hand numeric)
language sql stable set search_path = public, pg_temp as $$
  with store as materialized (
    select a.id, private.is_driven(a.id) as is_driven
    from accounts a
    left join rn_account_settings s on s.account_id = a.id
    where a.territory_id = p_territory and a.archived_at is null and s.internal_kind is null
  ),
  call as materialized (
    select v.account_id, v.id, exists (select from rn_invoices where visit_id = v.id and status not in ('draft', 'void')) as is_billed
    from store s join rn_visits v on v.account_id = s.id and v.status = 'open' and (s.is_driven and not v.carried_by_rep) = p_driven
  ),
  -- Paper that went out has moved the van's stock, or leaves it to a driver; what is only drafted is still to be carried. What a call owes is
  -- reckoned only where that makes a difference, because it takes a while.
  open as materialized (
    select c.account_id, c.id as visit_id, l.part_no, l.ordered as qty
    from call c join rn_visit_lines l on l.visit_id = c.id and l.ordered > 0
    where not c.is_billed
    union all
    select c.account_id, c.id, l.part_no, o.qty
    from (select * from call where is_billed offset 0) c
    cross join lateral private.owed(c.id, array(select id from rn_invoices where visit_id = c.id and status = 'draft')) o
    join rn_visit_lines l on l.id = o.line
    where o.qty > 0 and not o.awaited
    union all
    select i.account_id, i.visit_id, l.part_no, l.qty
    from store s
    join rn_invoices i on i.account_id = s.id and i.status = 'ordered' and i.delivered_at is null
    join rn_invoice_lines l on l.invoice_id = i.id
    where p_driven
  ),
  planned as materialized (
    select c.account_id, count(*) as calls
    from store s
    join rn_planned_calls c on c.account_id = s.id and c.status = 'planned' and c.planned_on between p_from and p_from + p_days - 1
    where s.is_driven = p_driven
    group by c.account_id
  ),
  usual as materialized (
    select a.account_id, l.part_no, sum(greatest(coalesce(l.delivered, l.ordered), 0)) / v.made as a_call
    from planned a
    cross join lateral (
      select id, least(count(*) over (), 6) as made from rn_visits
      where account_id = a.account_id and status = 'complete' order by visit_date desc, created_at desc limit 6
    ) v
    join rn_visit_lines l on l.visit_id = v.id
    group by a.account_id, l.part_no, v.made
  ),
  shelf as materialized (
    select a.account_id, l.part_no from planned a join rn_account_products l on l.account_id = a.account_id and l.active
  ),
  van as materialized (
    select m.part_no, m.qty from rn_stock_locations l cross join private.stock_at(l.id) m where l.territory_id = p_territory and not p_driven
  ),
  product as materialized (
    select w.part_no, private.part_name(p.part_no, w.part_no) as part, p.special_order
    from (select part_no from open union select part_no from usual union select part_no from shelf union select part_no from van) w
    left join private.product_of(w.part_no) p on true
  ),
  ordered as materialized (
    select account_id, visit_id, part, qty from open join product using (part_no) where special_order is not true
  ),
  expected as (
    select account_id, part, calls, sum(a_call) * p_pct as a_call
    from planned join usual using (account_id) join product using (part_no)
    where special_order is not true and (account_id, part) in (select account_id, part from shelf join product using (part_no))
    group by account_id, part, calls having sum(a_call) > 0
  ),
  need as (
    select part, qty as committed, visit_id, 0 as forecast, 0 as calls from ordered
    union all
    -- The first call ahead delivers what is ordered. A single part that somebody phoned for is no whole order: the larger of both counts.
    select part, 0, null, greatest(0, a_call - already) + (calls - 1) * a_call, calls - (a_call <= already)::integer
    from expected e
    cross join lateral (select coalesce(sum(qty), 0) as already from ordered o where (o.account_id, o.part) = (e.account_id, e.part)) o
    where calls > 1 or a_call > already
    union all
    -- What is set aside for a store has been bought.
    select private.part_name(p.part_no, o.part_no), -o.qty, null, 0, 0
    from store s join rn_special_orders o on p_driven and o.account_id = s.id and o.status = 'fulfilled' and private.is_set_aside(o)
    left join private.product_of(o.part_no) p on true
  )
  select n.part, p.description, p.case_qty, greatest(0, n.committed), n.orders, round(n.forecast, 3), n.calls, coalesce(v.on_hand, 0)
  from (
    select part, sum(committed) as committed, count(distinct visit_id) as orders, sum(forecast) as forecast, sum(calls) as calls
    from need group by part
  ) n
  left join (select part, sum(qty) as on_hand from van join product using (part_no) group by part) v using (part)
  left join private.product_of(n.part) p on p.part_no = n.part
  order by n.part $$;

-- How many units of a part to load if `need` are needed. Where more than half a case would be loose units, that case is loaded whole.
create function private.load_qty(need numeric, case_qty integer) returns numeric language sql immutable parallel safe as $$
  select case
    when case_qty >= 2 and need % case_qty > case_qty / 2.0 then ceil(need / case_qty) * case_qty
    else ceil(need) end $$;

-- `p_ticket`: the one that is being written. What the van's others ask for already is on its way.
create function rn_suggest_load(p_territory uuid, p_from date, p_days integer, p_pct numeric, p_ticket uuid default null) returns jsonb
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
    join rn_stock_doc_lines l on l.stock_doc_id = d.id and l.special_order_id is null
    left join private.product_of(l.part_no) p on true
    where v.territory_id = p_territory
    group by 1
  ) t using (part_no),
  lateral (select committed + forecast - greatest(on_hand, 0) - coalesce(coming, 0) as need) n
  where need > 0 $$;

-- For each part that these stores have ordered before: the last order of it, and how many orders (`n`) and units (`total`) there were. Stores to
-- which drivers deliver don't count in these sums, and their last order is answered only if no other store has ordered the part: then `mine` is
-- false.
create function rn_load_previous(p_accounts uuid[]) returns jsonb
language sql stable set search_path = public, pg_temp as $$
  with ordered as materialized (
    select v.account_id, v.visit_date, v.created_at, l.id, l.part_no, l.ordered as qty, not private.is_driven(v.account_id) as mine
    from rn_visits v
    join rn_visit_lines l on l.visit_id = v.id and l.ordered > 0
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

-- The warehouse's two lists: load tickets to pull, and deliveries. Their views also show what some warehouse people can't read by themselves,
-- such as colleagues' names. So they run with their owner's rights, and `private.loads_to_pull` and `private.deliveries` check the login.

-- The load tickets on the warehouse's list: those that wait, and those that were received in the last year. This view runs with its owner's rights,
-- so it checks the login itself. The views built on it compute their columns only for the tickets that a request asks for.
create view private.loads_to_pull with (security_barrier = true) as
select * from rn_stock_docs
where distributor_id = (select private.my_distributor()) and kind = 'load'
  and (select private.is_admin() or private.may('pull_bulk') or private.may('verify'))
  and (status = 'draft' or posted_at > now() - interval '1 year');

create view rn_pull_queue as
select d.id, d.distributor_id, d.doc_date, v.name as location_name, v.territory_id,
       (select count(*) from rn_stock_doc_lines where stock_doc_id = d.id) as line_count,
       (select coalesce(sum(qty_requested), 0) from rn_stock_doc_lines where stock_doc_id = d.id) as units_requested,
       d.status, d.notes, d.pulled_at, d.pulled_by, d.verified_at
from private.loads_to_pull d
join rn_stock_locations v on v.id = d.location_id;

create view rn_pull_queue_lines as
select l.id, l.stock_doc_id, l.sort, coalesce(p.part_no, l.part_no) as part_no,
       coalesce(nullif(btrim(p.bill_no), ''), p.part_no, l.part_no) as bill_no, p.description, p.case_qty, l.qty_requested, l.qty_received
from private.loads_to_pull d
join rn_stock_doc_lines l on l.stock_doc_id = d.id
left join rn_products p on p.id = l.product_id;

create view private.deliveries with (security_barrier = true) as
select *, (select private.sees_prices()) as may_see_prices
from rn_invoices
where distributor_id = (select private.my_distributor()) and ordered_at is not null
  and (status = 'ordered' or status = 'signed' and doc_date > current_date - 365)
  and (select private.is_admin() or private.may('deliver') or private.may('pull_orders') or private.may('pull_bulk') or private.may('verify'))
  and ((select private.reach() is distinct from 'stores') or account_id in (select * from private.worked_accounts()));

create view rn_delivery_queue as
select i.id, i.distributor_id, i.kind, i.status, i.doc_date, i.document_no, i.customer_no, i.customer_po, i.territory_id, i.ordered_at,
       i.pulled_at, i.pulled_by, (select name from profiles where id = i.pulled_by) as pulled_by_name, i.warehouse_confirmed_at,
       i.delivered_by, (select name from profiles where id = i.delivered_by) as delivered_by_name,
       i.bill_to_name, i.bill_to_address, i.bill_to_city, i.bill_to_state, i.bill_to_postal_code,
       i.ship_to_name, i.ship_to_address, i.ship_to_city, i.ship_to_state, i.ship_to_postal_code, i.ship_to_ref,
       i.received_by, i.delivered_at, i.signed_at, i.sent_at, i.printed_at,
       i.signature is not null or i.signed_on_paper as signed, i.signed_on_paper,
       (select count(*) from rn_invoice_lines where invoice_id = i.id) as line_count,
       case when i.may_see_prices and i.kind <> 'oem' then i.tax_amount end as tax_amount,
       case when i.may_see_prices and i.kind <> 'oem' then (select sum(amount) from rn_invoice_lines where invoice_id = i.id) end as order_total,
       i.may_see_prices, i.rides_on, i.salesperson, i.signature, (select private.mark(d) from rn_invoices d where d.id = i.id) as mark
from private.deliveries i;

create view rn_delivery_queue_lines as
select l.invoice_id, l.id, l.sort, l.part_no, l.description, l.qty, l.qty_asked, l.short_note, l.unit,
       case when i.may_see_prices then l.unit_price end as unit_price,
       case when i.may_see_prices then l.unit_incentive end as unit_incentive,
       case when i.may_see_prices then l.amount end as amount, l.serials, l.note
from private.deliveries i
join rn_invoice_lines l on l.invoice_id = i.id;

-- These views run with their owner's rights, so a write through them would pass the row rules of their tables.
revoke insert, update, delete on rn_pull_queue, rn_pull_queue_lines, rn_delivery_queue, rn_delivery_queue_lines from authenticated;

-- Special orders on their way, from the shelf in the warehouse to the store

-- An arrived special order is to be delivered: its store gets a call that holds the part, and no paper yet. Where a call is open already, its sheet
-- fills in arrivals by itself. `arrived`: the `id` of each and how many came.
create function private.open_calls(arrived jsonb) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store record;
  call uuid;
begin
  for store in
    select a.id, a.distributor_id, a.territory_id, private.today(a.distributor_id) as today, jsonb_agg(c) as goods,
           (select coalesce(max(sort), 0) from rn_account_products where account_id = a.id) as shelf_end
    from jsonb_to_recordset(arrived) c (id uuid, qty numeric)
    join rn_special_orders o using (id)
    join accounts a on a.id = o.account_id
    where o.status = 'fulfilled' and o.refused_at is null and o.invoiced_at is null
      and not exists (select from rn_special_order_turndowns t where t.special_order_id = o.id and t.status = 'requested')
      and not exists (select from rn_visits v where v.account_id = a.id and v.status = 'open')
    group by a.id
  loop
    insert into rn_visits (distributor_id, account_id, territory_id, visit_date, week_ending, source, status)
    values (store.distributor_id, store.id, store.territory_id, store.today, private.pay_week(store.today, store.distributor_id), 'app', 'open')
    returning id into call;
    insert into rn_visit_lines (distributor_id, visit_id, part_no, product_id, par_at_visit, ordered, sort)
    select store.distributor_id, call, coalesce(shelf.part_no, p.part_no, o.part_no), (array_agg(p.id))[1], max(shelf.par), sum(c.qty),
           coalesce(max(shelf.sort), store.shelf_end + 1)
    from jsonb_to_recordset(store.goods) c (id uuid, qty numeric)
    join rn_special_orders o using (id)
    left join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
    left join lateral (
      select part_no, par, sort from rn_account_products s
      where s.account_id = store.id
        and private.part_of(s.product_id, s.part_no, s.distributor_id) = private.part_of(o.product_id, o.part_no, o.distributor_id)
      order by s.active desc, s.sort limit 1
    ) shelf on true
    group by 3;
  end loop;
end $$;

-- Whether the goods of a special order are set aside for its store in the warehouse: they have arrived, were not turned down, and neither a van nor
-- the store has them yet. A delivery stays made (`delivered_at`) when its signature is cleared.
create function private.is_set_aside(special rn_special_orders) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return special.status = 'fulfilled' and special.refused_at is null and special.van_id is null
    and not exists (select from rn_invoices where id = special.invoice_id and (status in ('issued', 'signed') or delivered_at is not null));
end $$;

-- The van that serves a store.
create function private.van_of(store uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (select v.id from accounts a join rn_stock_locations v on v.territory_id = a.territory_id where a.id = store);
end $$;

-- Whether drivers deliver to a store what its rep sells there: the store is marked for that, and so is its territory (`rep_orders`).
create function private.is_driven(store uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from accounts a join rn_account_settings s on s.account_id = a.id join rn_territory_settings t on t.territory_id = a.territory_id
    where a.id = store and s.is_delivery and t.delivery_mode = 'rep_orders');
end $$;

-- Whether a driver brings a store its orders, straight from the warehouse. If the rep has taken that over on an open call, no driver does.
create function private.is_driven_to(store uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.is_driven(store) and not exists (select from rn_visits where account_id = store and status = 'open' and carried_by_rep);
end $$;

-- Whether the next paper of its store can bill it: it has arrived, and lies on the store's van, or a driver brings it. One that is on a load ticket
-- goes to a van first, also where drivers serve its store since. What was sold without signal was on the van whose seal it brings. The page has the
-- same rule in `requests/known.ts`.
create function private.is_at_hand(special rn_special_orders) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return special.status = 'fulfilled' and special.refused_at is null
    and (special.van_id is not distinct from private.van_of(special.account_id)
      or exists (select from rn_stock_locations where id = special.van_id and territory_id = private.giving_territory(null, special.account_id))
      or (special.van_id is not null or special.loaded_at is null) and private.is_driven_to(special.account_id));
end $$;

-- Splits a special order of which only some units go on, for instance onto a van. The order keeps the `goes` units that do. The rest becomes an order
-- of its own: approved like the first and lying in the same place, but on no load ticket and no document. Answers the new order's id, or null if
-- there is no rest.
create function private.split_special_order(special uuid, goes numeric) returns uuid
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  rest uuid;
begin
  insert into rn_special_orders
  select (jsonb_populate_record(o, jsonb_build_object('id', gen_random_uuid(), 'qty', o.qty - goes,
    'loaded_at', null, 'invoice_id', null, 'invoiced_at', null))).*
  from rn_special_orders o where id = special and qty > goes
  returning id into rest;
  update rn_special_orders set qty = goes where id = special and qty > goes;
  return rest;
end $$;

-- How many units (`goes`) of each of these special orders the lines of a document bring. If there are too few for all, the orders that arrived first
-- are filled first. `document` may also be a transfer between vans.
create function private.brought(document uuid, specials uuid[]) returns table (id uuid, qty numeric, goes numeric)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  with line as (
    select private.part_of(l.product_id, l.part_no, l.distributor_id) as part, l.qty from rn_invoice_lines l where invoice_id = document
    union all
    select private.part_of(l.product_id, l.part_no, l.distributor_id), l.qty_requested from rn_stock_doc_lines l where stock_doc_id = document
  )
  select o.id, o.qty, greatest(0, least(o.qty, coalesce((select sum(l.qty) from line l where l.part = o.part), 0) - o.before))
  from (
    select s.id, s.qty, p.part, sum(s.qty) over (partition by p.part order by s.fulfilled_at, s.id) - s.qty as before
    from rn_special_orders s cross join lateral (select private.part_of(s.product_id, s.part_no, s.distributor_id) as part) p
    where s.id = any (specials)
  ) o;
end $$;

-- Called when the goods of a document are handed over: its lines fill the special orders that are on it, those that arrived first before the others.
-- What the lines don't fill comes off the document and waits for other paper of the store. If the store takes a special order that it was about to
-- turn down, the request to turn it down is deleted, or stays only for the rest.
create function private.serve_special_orders(document uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  special record;
  rest uuid;
begin
  for special in
    select * from private.brought(document, array(select id from rn_special_orders where invoice_id = document)) b where b.goes < b.qty
  loop
    if special.goes > 0 then
      rest := private.split_special_order(special.id, special.goes);
      update rn_special_order_turndowns set special_order_id = rest, qty = special.qty - special.goes
      where special_order_id = special.id and status = 'requested';
    else
      update rn_special_orders set invoice_id = null, invoiced_at = null where id = special.id;
    end if;
  end loop;
  if found then
    perform private.carry_special_orders(o.id) from rn_invoices d join rn_invoices o on o.visit_id = d.visit_id
    where d.id = document and o.id <> document and o.status in ('draft', 'ordered');
  end if;
  delete from rn_special_order_turndowns
  where status = 'requested' and special_order_id in (select id from rn_special_orders where invoice_id = document);
end $$;

-- When a transfer between vans is received, the special orders among its goods are on the receiving van from then on, if that van serves their store.
create function private.hand_special_orders_on() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  special record;
begin
  for special in
    select * from private.brought(new.id, array(
      select id from rn_special_orders
      where van_id = new.location_id and invoice_id is null and private.van_of(account_id) = new.counterparty_location_id)) b
    where b.goes > 0
  loop
    perform private.split_special_order(special.id, special.goes);
    update rn_special_orders set van_id = new.counterparty_location_id where id = special.id;
  end loop;
  return null;
end $$;
create trigger rn_stock_docs_31_specials after update on rn_stock_docs
  for each row when (new.kind = 'transfer' and new.status = 'posted' and old.status = 'draft') execute function private.hand_special_orders_on();

-- Whether a special order is on a load ticket that its van hasn't received yet.
create function private.rides(special uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (select from rn_stock_doc_lines l join rn_stock_docs d on d.id = l.stock_doc_id where l.special_order_id = special and d.status = 'draft');
end $$;

-- Puts special orders onto a load ticket: those that are set aside in the warehouse for the stores that the ticket's van serves, and that are on no
-- other ticket. `only_this`: only this special order.
create function private.load_special_orders(ticket rn_stock_docs, only_this uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  with riding as (
    update rn_special_orders o set loaded_at = now()
    from accounts a join rn_stock_locations v on v.territory_id = a.territory_id
    where v.id = ticket.location_id and a.id = o.account_id and o.status = 'fulfilled' and o.id = coalesce(only_this, o.id)
      and private.is_set_aside(o) and not private.is_driven_to(a.id)
      -- This asks the updated row, not the tickets: of two tickets that are begun at once, the second one then sees that the first has the order.
      and o.loaded_at is null
      and not exists (select from rn_invoices where id = o.invoice_id and status = 'ordered')
      and not exists (select from rn_special_order_turndowns t where t.special_order_id = o.id and t.status = 'requested')
    returning o.*, a.name as store
  )
  insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort, note, added_at, special_order_id)
  select r.distributor_id, ticket.id, p.id, coalesce(p.part_no, r.part_no), ceil(r.qty),
         -- These lines come last, even on a new ticket, whose other lines are written only later.
         (select coalesce(max(sort), 999) from rn_stock_doc_lines where stock_doc_id = ticket.id) + row_number() over (order by r.requested_at, r.id),
         'Special order for ' || r.store, case when ticket.created_at < now() then now() end, r.id
  from riding r left join rn_products p on p.id::text = private.part_of(r.product_id, r.part_no, r.distributor_id);
end $$;

-- Trigger for a new load ticket: puts the special orders onto it that wait in the warehouse for this van.
create function private.load_what_waits() returns trigger language plpgsql as $$
begin
  perform private.load_special_orders(new);
  return null;
end $$;
create trigger rn_stock_docs_30_specials after insert on rn_stock_docs
  for each row when (new.kind = 'load' and new.status = 'draft') execute function private.load_what_waits();

-- Sends an arrived special order on its way: onto the ticket that its van is filling, else onto a new one. Answers why it rides on none.
create function private.send_special_order(special uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  wanted record;
  ticket rn_stock_docs;
begin
  select o.distributor_id, o.account_id, o.qty, v.id as van into wanted
  from rn_special_orders o
  join accounts a on a.id = o.account_id
  left join rn_stock_locations v on v.territory_id = a.territory_id
  where o.id = special;
  if private.rides(special) then return null; end if;
  update rn_special_orders set loaded_at = null where id = special and loaded_at is not null;
  if private.is_driven_to(wanted.account_id) then
    perform private.open_calls(jsonb_build_array(jsonb_build_object('id', special, 'qty', wanted.qty)));
    return 'it goes out with a delivery';
  end if;
  if wanted.van is null then return 'there is no van to load it on'; end if;

  select * into ticket from rn_stock_docs
  where location_id = wanted.van and kind = 'load' and status = 'draft' and verified_by is null and discard_requested_by is null
    and not private.has_moved(id)
  order by doc_date desc, created_at desc limit 1 for update;
  if found then
    perform private.load_special_orders(ticket, special);
    return null;
  end if;
  insert into rn_stock_docs (distributor_id, location_id, counterparty_location_id, kind, status, created_by)
  select wanted.distributor_id, wanted.van, w.id, 'load', 'draft', auth.uid()
  from (select) one left join rn_stock_locations w on w.distributor_id = wanted.distributor_id and w.kind = 'warehouse' and w.active
  returning * into ticket;
  -- It says how many lines it was made with.
  update rn_stock_docs set notes = (select count(*) from rn_stock_doc_lines where stock_doc_id = ticket.id) || ' lines requested'
  where id = ticket.id;
  return null;
end $$;

-- How many units of a part the warehouse or a van has. Null if nobody knows, because the part was never counted or put there. `part`: as
-- `private.part_of` answers it.
create function private.stock_of(place uuid, part text, distributor uuid) returns numeric
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  names constant text[] := private.names_of(part);
begin
  return (select sum(qty) from private.stock
          where location_id = place and name = any (names) and private.part_of(null, part_no, distributor) = part having bool_or(known));
end $$;

-- What the warehouse holds of a part and nobody waits for. Pulled goods stand on its books until their van, or their store, has them, or a count has
-- gone by without them; and what a load or a delivery leaves of a special order stays set aside.
create function private.free_stock(warehouse uuid, part text, distributor uuid) returns numeric
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return coalesce(private.stock_of(warehouse, part, distributor), 0)
    - (select coalesce(sum(o.qty - coalesce(b.goes, l.goes, 0)), 0)
       from rn_special_orders o
       left join rn_invoices i on i.id = o.invoice_id and i.pulled_at is not null
       left join lateral private.brought(i.id, array(select id from rn_special_orders where invoice_id = i.id)) b on b.id = o.id
       left join lateral (
         select least(o.qty, coalesce(l.qty_received, l.qty_requested)) as goes
         from rn_stock_doc_lines l join rn_stock_docs d on d.id = l.stock_doc_id and d.status = 'draft'
         where l.special_order_id = o.id and private.left_at(d, l) is not null) l on true
       where o.distributor_id = distributor and o.status = 'fulfilled' and private.is_set_aside(o)
         and private.part_of(o.product_id, o.part_no, o.distributor_id) = part)
    - (select coalesce(sum(coalesce(l.qty_received, l.qty_requested)), 0)
       from rn_stock_docs d join rn_stock_doc_lines l on l.stock_doc_id = d.id
       where d.counterparty_location_id = warehouse and d.kind = 'load' and d.status = 'draft' and private.left_at(d, l) is not null
         and private.part_of(l.product_id, l.part_no, l.distributor_id) = part
         and private.count_after(private.left_at(d, l), warehouse, l.product_id, l.part_no, distributor) is null)
    - (select coalesce(sum(g.qty), 0) from rn_invoices i cross join lateral private.given_by(warehouse, i.id) g
       where i.distributor_id = distributor and i.status = 'ordered' and i.pulled_at is not null and i.delivered_at is null and g.part = free_stock.part
         and private.count_after(i.pulled_at, warehouse, g.product_id, g.part_no, distributor) is null);
end $$;

-- Lets only one transaction at a time set aside goods in a distributor's warehouse. Otherwise two could set aside the same units.
create function private.lock_shelf(distributor uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('shelf ' || distributor, 0)) $$;

-- Fills approved special orders from the warehouse's free stock, the oldest first, so that nobody has to buy them. An order is filled whole or not at
-- all. Special orders that are on a stock order wait for that one.
create function private.fill_from_shelf(distributor uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  warehouse uuid := (select id from rn_stock_locations where distributor_id = distributor and kind = 'warehouse' and active);
  special rn_special_orders;
begin
  perform private.lock_shelf(distributor);
  for special in
    select * from rn_special_orders
    where distributor_id = distributor and status = 'approved' and stock_order_id is null order by requested_at, id for update
  loop
    continue when special.qty > private.free_stock(warehouse, private.part_of(special.product_id, special.part_no, distributor), distributor);
    -- With this time, a trigger sets the status to `fulfilled` (`private.request_stamp`).
    update rn_special_orders set fulfilled_at = now(), fulfilled_by = auth.uid() where id = special.id;
    perform private.send_special_order(special.id);
  end loop;
end $$;

-- Trigger for approved special orders: fills them from the warehouse's stock, if that has enough.
create function private.fill_approved() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.fill_from_shelf(new.distributor_id);
  return null;
end $$;
create trigger rn_special_orders_40_shelf after update on rn_special_orders
  for each row when (old.status = 'requested' and new.status = 'approved') execute function private.fill_approved();

-- A delivery that isn't made puts back what was pulled for it. The ledger has it there still, unless somebody has counted without it meanwhile.
create function private.bring_delivery_back() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by)
  select old.distributor_id, w.id, l.product_id, l.part_no, l.qty, 'return', 'Back from a delivery that was not made', auth.uid()
  from rn_stock_locations w cross join lateral private.given_by(w.id, old.id) l
  where w.distributor_id = old.distributor_id and w.kind = 'warehouse' and w.active
    and l.qty > 0 and not exists (select from rn_stock_moves where invoice_id = old.id)
    and private.count_after(old.pulled_at, w.id, l.product_id, l.part_no, old.distributor_id) is not null;
  return null;
end $$;
create trigger rn_invoices_41_back after update on rn_invoices for each row
  when (old.status = 'ordered' and old.pulled_at is not null and (new.pulled_at is null or new.status = 'void'))
  execute function private.bring_delivery_back();

-- The stock order

-- What a territory's calls need of each part, for the stock order. It runs with its owner's rights, because not everybody who builds the order can
-- read calls and planned calls. Parts of which the van has enough are answered, too: the page subtracts the van's stock (`on_hand`). Drivers take
-- nothing from the van. So of a part that they deliver, `on_hand` is at most what the van's own calls need.
create function rn_stock_order_suggest(p_territory uuid, p_from date, p_days integer, p_pct numeric) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  its constant uuid := (select id from territories where id = p_territory and distributor_id = private.my_distributor());
begin
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  return (
    select coalesce(jsonb_agg(jsonb_build_object(
      'part_no', part_no, 'description', coalesce(v.description, d.description), 'case_qty', coalesce(v.case_qty, d.case_qty),
      'committed', coalesce(v.committed, 0) + coalesce(d.committed, 0), 'forecast', coalesce(v.forecast, 0) + coalesce(d.forecast, 0),
      'on_hand', case when d.part_no is null then v.on_hand else least(coalesce(v.on_hand, 0), coalesce(v.committed + v.forecast, 0)) end)
      order by part_no), '[]')
    from private.load_demand(its, p_from, p_days, p_pct) v full join private.load_demand(its, p_from, p_days, p_pct, true) d using (part_no)
    where coalesce(v.committed, 0) + coalesce(v.forecast, 0) + coalesce(d.committed, 0) + coalesce(d.forecast, 0) > 0);
end $$;

-- The special orders that somebody still has to buy, and those whose goods are set aside in the warehouse: nobody else may have them.
create function rn_stock_order_specials() returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  return (
    select coalesce(jsonb_agg(jsonb_build_object(
      'id', id, 'product_id', product_id, 'part_no', part_no, 'description', description, 'qty', qty, 'status', status,
      'account_name', account_name, 'needed_by', needed_by) order by requested_at, id), '[]')
    from rn_special_orders o
    where distributor_id = private.my_distributor()
      and (status = 'requested' or status = 'approved' and stock_order_id is null or private.is_set_aside(o)));
end $$;

-- Places a stock order: writes it with its lines, and notes on the special orders `p_specials` that it buys their goods. Sent again after a lost
-- answer, it places no second order. `p_waiting`: the stock orders that the person has seen waiting to arrive. If there is another one, this is
-- refused, because somebody may just have ordered for the same needs.
create function rn_stock_order_place(
  p_notes text, p_lines jsonb, p_specials uuid[], p_id uuid default gen_random_uuid(), p_waiting uuid[] default null) returns uuid
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  mine uuid := private.my_distributor();
  warehouse uuid := (select id from rn_stock_locations where distributor_id = mine and kind = 'warehouse' and active);
  placed uuid;
  riding integer;
begin
  perform private.hold();
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  perform private.check(warehouse is not null, 'No warehouse stock location is set up, so there is nowhere to receive an order.');
  perform private.check((
    select bool_and((qty > 0 and qty < 'Infinity' and part_no ~ '\S') is true)
    from jsonb_to_recordset(p_lines) l (part_no text, qty numeric)),
    'Nothing is on this order.');

  -- This lock comes before those on special orders, as in `private.fill_from_shelf`. Otherwise two transactions could wait for each other.
  perform private.lock_shelf(mine);
  insert into rn_stock_docs (id, distributor_id, location_id, kind, status, notes, created_by)
  values (p_id, mine, warehouse, 'order', 'draft', p_notes, auth.uid()) on conflict (id) do nothing returning id into placed;
  if placed is null then
    perform private.check((
      select array_agg(array[part_no, qty_requested::text] order by sort) from rn_stock_doc_lines where stock_doc_id = p_id) = (
      select array_agg(array[part_no, qty::numeric(12,3)::text] order by nth)
      from rows from (jsonb_to_recordset(p_lines) as (part_no text, qty numeric)) with ordinality l (part_no, qty, nth)),
      'An earlier press has placed this order, as it stood then.');
    return (select id from rn_stock_docs where id = p_id and created_by = auth.uid());
  end if;
  perform private.check(not exists (
    select from rn_stock_docs where distributor_id = mine and kind = 'order' and status = 'draft' and id <> placed and id <> all (p_waiting)),
    'Another stock order was placed meanwhile. Look at what is waiting to arrive, then press again.');
  insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort)
  select mine, placed, p.id, l.part_no, l.qty, l.nth - 1
  from rows from (jsonb_to_recordset(p_lines) as (part_no text, product_id uuid, qty numeric)) with ordinality l (part_no, product_id, qty, nth)
  left join rn_products p on p.id = l.product_id and p.distributor_id = mine;

  update rn_special_orders set stock_order_id = placed
  where id = any (p_specials) and distributor_id = mine and status = 'approved' and stock_order_id is null;
  get diagnostics riding = row_count;
  perform private.check(riding = (select count(distinct id) from unnest(p_specials) id),
    'A special order on this list has moved on. Press Suggest again.');
  perform private.fill_from_shelf(mine);
  return placed;
end $$;

-- What `rn_stock_order_receive` has answered for each received stock order. If the answer was lost, the same person can ask for it again.
create table private.stock_order_receipts (
  stock_doc_id uuid primary key references rn_stock_docs on delete cascade,
  received_by uuid not null,
  said jsonb not null
);

-- Receives a stock order. In one step, what arrived goes into the warehouse's stock, and the special orders that were bought with it go onto the load
-- tickets of their vans. Answers what arrived, and which special orders were loaded or skipped. Sent again by the same login, it changes nothing and
-- answers the same; `otherwise` then tells whether other figures were sent.
--   p_received  how many units of each line arrived. Without it, nothing is received: the answer is what this login has received before, or null
--               while the order still waits
create function rn_stock_order_receive(p_doc uuid, p_received jsonb default null) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  mine uuid := private.my_distributor();
  doc rn_stock_docs;
  arrived jsonb;
  special record;
  said jsonb;
  why text;
  loaded jsonb := '[]';
  skipped jsonb := '[]';
begin
  perform private.hold();
  perform private.check(private.is_admin() or private.my_role() = 'warehouse_manager', 'Receiving a stock order is the warehouse''s.');
  select * into doc from rn_stock_docs where id = p_doc and distributor_id = mine and kind = 'order' for update;
  select r.said into said from private.stock_order_receipts r where stock_doc_id = doc.id and received_by = auth.uid();
  if found then
    return said || jsonb_build_object('otherwise', exists (
      select from rn_stock_doc_lines l join jsonb_to_recordset(p_received) r (id uuid, qty numeric) using (id)
      where stock_doc_id = doc.id and round(qty, 3) is distinct from qty_received));
  end if;
  perform private.check(doc.status = 'draft', 'That order has already been received.');
  if p_received is null then return null; end if;
  perform private.check((
    select count(*) = count(distinct l.id) and coalesce(bool_and((r.qty >= 0 and r.qty < 'Infinity') is true), true)
    from jsonb_to_recordset(p_received) r (id uuid, qty numeric)
    left join rn_stock_doc_lines l on l.id = r.id and l.stock_doc_id = doc.id),
    'These figures do not fit the order.');

  update rn_stock_doc_lines l
  set qty_received = coalesce((select qty from jsonb_to_recordset(p_received) r (id uuid, qty numeric) where r.id = l.id), 0)
  where stock_doc_id = doc.id;
  update rn_stock_docs set status = 'posted', posted_at = now() where id = doc.id;

  -- `arrived`: for each part, how many units can fill special orders. These are the ones that arrived, and those that the warehouse had free before.
  perform private.lock_shelf(mine);
  select jsonb_object_agg(part, qty + greatest(0, private.free_stock(doc.location_id, part, mine))) into arrived
  from (
    select private.part_of(product_id, part_no, mine) as part, sum(qty_received) as qty
    from rn_stock_doc_lines where stock_doc_id = doc.id group by part
  ) a;

  for special in
    select o.id, o.qty, o.part_no, a.name as account, private.part_of(o.product_id, o.part_no, mine) as part
    from rn_special_orders o
    join accounts a on a.id = o.account_id
    where o.stock_order_id = doc.id and o.status = 'approved'
    order by o.requested_at, o.id
    for update of o
  loop
    said := jsonb_build_object('qty', special.qty, 'part', special.part_no, 'account', special.account);
    if coalesce((arrived ->> special.part)::numeric, 0) < special.qty then
      update rn_special_orders set stock_order_id = null where id = special.id;
      skipped := skipped || (said || jsonb_build_object('why', coalesce(
        'only ' || trim_scale(nullif(greatest(0, (arrived ->> special.part)::numeric), 0)) || ' of it are there', 'it did not arrive')));
      continue;
    end if;
    arrived := arrived || jsonb_build_object(special.part, (arrived ->> special.part)::numeric - special.qty);
    -- With this time, a trigger sets the status to `fulfilled` (`private.request_stamp`).
    update rn_special_orders set fulfilled_at = now(), fulfilled_by = auth.uid() where id = special.id;
    why := private.send_special_order(special.id);
    if why is null then loaded := loaded || said; else skipped := skipped || (said || jsonb_build_object('why', why)); end if;
  end loop;
  -- Stock is moved last, after the load tickets were locked, as when a load is posted. Otherwise the two could wait for each other.
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
  select mine, doc.location_id, product_id, part_no, qty_received, 'purchase', doc.id, auth.uid()
  from rn_stock_doc_lines where stock_doc_id = doc.id and qty_received > 0 order by sort;
  select jsonb_build_object('lines', count(*), 'units', coalesce(sum(qty_received), 0), 'loaded', loaded, 'skipped', skipped) into said
  from rn_stock_doc_lines where stock_doc_id = doc.id and qty_received > 0;
  insert into private.stock_order_receipts values (doc.id, auth.uid(), said);
  return said;
end $$;
