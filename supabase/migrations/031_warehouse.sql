-- Goods that leave the warehouse and come back to it, and what it buys for the weeks ahead.
set local check_function_bodies = off;

-- Plans the calls that are still missing at a territory's stores in the next twelve weeks, each store as often as its settings say. Answers how many
-- calls were added.
-- Every page that reads the plan calls this first. A person who builds the stock order may call it, too, without working any of the stores.
-- `p_today`: the day by the device's clock. If that is more than a day off, the server's day counts.
create or replace function rn_plan_ahead(p_territory uuid, p_today date) returns integer
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  today constant date := case when abs(p_today - current_date) > 1 then current_date else p_today end;
  buys constant boolean := private.may('build_stock_order')
    and exists (select from territories where id = p_territory and distributor_id = private.my_distributor());
  written integer;
begin
  perform private.hold();
  insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on, rule_date, created_by)
  select a.distributor_id, a.territory_id, a.id, due, due, auth.uid()
  from accounts a
  join rn_account_settings s on s.account_id = a.id and s.call_frequency_weeks > 0 and s.call_dow is not null
  cross join lateral (
    select s.call_anchor + n * 7 * s.call_frequency_weeks as due
    from generate_series(greatest(0, ceil((today - s.call_anchor) / (7.0 * s.call_frequency_weeks)))::integer,
      floor((today + 84 - s.call_anchor) / (7.0 * s.call_frequency_weeks))::integer) n) d
  where a.territory_id = p_territory and a.archived_at is null
    and (buys or p_territory = any ((select private.worked_territories())::uuid[]) and a.id in (select * from private.worked_accounts()))
    and not exists (select from rn_planned_calls where account_id = a.id and due in (planned_on, rule_date))
  -- Everybody writes the calls in this order: otherwise two people who plan at once could block each other. The lock keeps a store on its territory
  -- until its calls are written; if it is moved after that, they go along.
  order by a.id, due
  for share of a
  on conflict (account_id, planned_on) do nothing;
  get diagnostics written = row_count;
  return written;
end $$;

-- How many of the units that the store doesn't get (`qty_asked` less `qty`) had been pulled for it, and come back to the warehouse. The others have
-- never left it.
alter table rn_invoice_lines add qty_back numeric(12,3);

-- Guards what pages write to the lines of documents. What can still change there depends on the document (`private.state_of_lines`). Drivers and
-- warehouse people can only enter how much of a line they had, which is at most what was ordered.
create or replace function private.guard_invoice_line() returns trigger language plpgsql as $$
declare
  -- What may change depends on the document that has the line, not on another one that an update names.
  state constant text := private.state_of_lines(coalesce(old.invoice_id, new.invoice_id));
  asked constant numeric := coalesce(old.qty_asked, old.qty);
  -- `remarks`: whether notes or serial numbers have changed; `counts`: whether anything else has; `goods`: whether anything but remarks and
  -- quantities has. To find out, `rest` is the new line with one kind of change after the other taken back.
  rest rn_invoice_lines := new;
  remarks boolean := true;
  goods boolean := true;
  counts boolean := true;
begin
  -- A line that is on file already is left to the primary key: its refusal tells the page that an earlier try was saved.
  if tg_op = 'INSERT' and exists (select from rn_invoice_lines where id = new.id) then return new; end if;
  if tg_op = 'UPDATE' then
    new.invoice_id := old.invoice_id; new.account_id := old.account_id; new.distributor_id := old.distributor_id;
    rest := new;
    rest.net_amount := old.net_amount; rest.incentive_amount := old.incentive_amount; rest.amount := old.amount;
    remarks := (new.note, new.serials) is distinct from (old.note, old.serials);
    rest.note := old.note; rest.serials := old.serials;
    counts := rest is distinct from old;
    rest.qty := old.qty; rest.qty_asked := old.qty_asked; rest.short_note := old.short_note; rest.qty_back := old.qty_back;
    goods := rest is distinct from old;
  end if;

  perform private.check(state is distinct from 'closed' or not (counts or remarks),
    'This document is signed, confirmed or void, so its lines can no longer change.');
  perform private.check(state is distinct from 'issued' or not counts,
    'This document has been issued and its stock has moved. Void it and raise it again to change a line.');
  if counts and state = 'pulled' then
    perform private.check(private.may('pull_orders') and not goods, 'The warehouse has pulled this delivery, so its lines can no longer change.');
  end if;
  if tg_op = 'UPDATE' and not private.works() then
    perform private.check(private.may('pull_orders') and not (goods or remarks), 'Your login may not change this on a delivery.');
  end if;
  if tg_op = 'UPDATE' and counts and (state = 'pulled' or not private.works()) then
    perform private.check(new.qty between 0 and asked and (new.qty_asked is not distinct from old.qty_asked or new.qty_asked = asked),
      'A short pick only goes down.');
  end if;
  return coalesce(new, old);
end $$;

-- Trigger for `qty_back`, the units of a line that were pulled and come back to the warehouse. No more can come back than the line is short by, so
-- none do once the line goes out in full again.
create function private.keep_back() returns trigger language plpgsql as $$
begin
  new.qty_back := nullif(greatest(0, least(new.qty_back, coalesce(new.qty_asked, new.qty) - new.qty)), 0);
  return new;
end $$;
create trigger rn_invoice_lines_20_back before insert or update on rn_invoice_lines for each row
  when (new.qty_back is not null) execute function private.keep_back();

-- Books pulled goods back into the warehouse: all of a delivery that isn't made, or what the store didn't take of one that is signed. That is only
-- needed if somebody has counted the part since the pull: otherwise these goods are still in the warehouse's books.
create or replace function private.bring_delivery_back() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by)
  select old.distributor_id, w.id, l.product_id, l.part_no, g.qty, 'return', 'Back from a delivery that was not made', auth.uid()
  from rn_stock_locations w cross join lateral private.given_by(old.id) l
  cross join lateral (select case new.status when 'signed' then l.back else l.qty + l.back end as qty) g
  where w.distributor_id = old.distributor_id and w.kind = 'warehouse' and w.active
    and g.qty > 0 and private.count_after(old.pulled_at, w.id, l.product_id, l.part_no, old.distributor_id) is not null;
  -- The pull was taken back. The next one packs another box, of which nothing comes back yet.
  if new.pulled_at is null then update rn_invoice_lines set qty_back = null where invoice_id = old.id and qty_back is not null; end if;
  return null;
end $$;
drop trigger rn_invoices_41_back on rn_invoices;
create trigger rn_invoices_41_back after update on rn_invoices for each row
  when (old.status = 'ordered' and old.delivered_at is null and old.pulled_at is not null and (new.pulled_at is null or new.status in ('void', 'signed')))
  execute function private.bring_delivery_back();

-- How many of each part the stores of a territory need. Parts that no van carries are left out.
--   committed  what the stores have ordered and still have to get
--   orders     how many orders `committed` comes from
--   forecast   what planned calls will probably take beyond that, going by each store's last six calls
--   calls      how many planned calls `forecast` comes from
--   on_hand    what the rep's van has; 0 if `p_driven`
-- The planned calls are those of `p_days` days, beginning with `p_from`. `p_pct`: a factor for what calls usually take, such as 1.5. `p_driven`:
-- whether it is about what drivers bring, and not about what the rep's van brings.
create or replace function private.load_demand(p_territory uuid, p_from date, p_days integer, p_pct numeric, p_driven boolean default false)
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
    -- Of what a store has ordered, so much has been bought as is set aside for it.
    select part, -least(a.qty, o.qty), null, 0, 0
    from (select account_id, part, sum(qty) as qty from ordered where p_driven group by 1, 2) o
    join (
      select o.account_id, private.part_name(p.part_no, o.part_no) as part, sum(o.qty) as qty
      from rn_special_orders o left join private.product_of(o.part_no) p on true
      where p_driven and o.account_id in (select account_id from ordered) and o.status = 'fulfilled' and private.is_set_aside(o)
        and not private.is_carried(o.account_id)
      group by 1, 2
    ) a using (account_id, part)
  )
  select n.part, p.description, p.case_qty, greatest(0, n.committed), n.orders, round(n.forecast, 3), n.calls, coalesce(v.on_hand, 0)
  from (
    select part, sum(committed) as committed, count(distinct visit_id) as orders, sum(forecast) as forecast, sum(calls) as calls
    from need group by part
  ) n
  left join (select part, sum(qty) as on_hand from van join product using (part_no) group by part) v using (part)
  left join private.product_of(n.part) p on p.part_no = n.part
  order by n.part $$;

-- What the warehouse holds, for computing what to buy: each part with `part_no` and `on_hand`. Pulled goods that no van or store has yet are included
-- even if a count has taken them off the books: otherwise they would be bought again.
create function rn_stock_order_shelf() returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  warehouse constant uuid := (
    select id from rn_stock_locations where distributor_id = private.my_distributor() and kind = 'warehouse' and active);
begin
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  return (
    select coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'on_hand', qty) order by part_no), '[]')
    from (
      select part_no, sum(qty) as qty
      from (
        select part_no, qty from private.stock where location_id = warehouse
        union all
        select l.part_no, coalesce(l.qty_received, l.qty_requested)
        from rn_stock_docs d join rn_stock_doc_lines l on l.stock_doc_id = d.id
        where d.counterparty_location_id = warehouse and d.kind = 'load' and d.status = 'draft'
          and private.count_after(private.left_at(d, l), warehouse, l.product_id, l.part_no, l.distributor_id) is not null
        union all
        select g.part_no, g.qty + g.back
        from rn_invoices i cross join lateral private.given_by(i.id) g
        where i.distributor_id = private.my_distributor() and i.status = 'ordered' and i.pulled_at is not null and i.delivered_at is null
          and private.count_after(i.pulled_at, warehouse, g.product_id, g.part_no, i.distributor_id) is not null) s
      group by part_no) p);
end $$;

call private.guard_figures('rn_invoice_lines');
