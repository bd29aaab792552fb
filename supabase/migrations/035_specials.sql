-- With this migration, a document bills only those arrived special orders that lie with the person who hands over its goods: the rep or a driver. So
-- beside a delivery that the warehouse hasn't pulled yet, the rep's own document bills what lies on the van.
set local check_function_bodies = off;

-- Whether a special order has arrived and lies with the person who hands over a document's goods. `delivered`: true for a driver, false for the rep,
-- null for either of them.
-- The rep has it if it is on the van that serves the store or, for paper that was made without signal, on the van that the paper's seal names
-- (`rn_van_seals`). If no van serves the store, the rep has what is on no van. A driver has it if it is in the warehouse and on no load ticket. If
-- the distributor keeps no stock of a warehouse, nobody knows where it is, so either of them can bring it.
-- The page has the same rule: `whoHandsOver` in `visit/requests/arrivals.ts`.
create or replace function private.is_at_hand(special rn_special_orders, delivered boolean default null) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  by_either constant boolean := delivered is null or not exists (
    select from rn_stock_locations where distributor_id = special.distributor_id and kind = 'warehouse' and active);
begin
  return special.status = 'fulfilled' and special.refused_at is null and (
    (by_either or not delivered) and (special.van_id is not distinct from private.van_of(special.account_id)
      or exists (select from rn_stock_locations where id = special.van_id and territory_id = private.giving_territory(null, special.account_id)))
    or (by_either or delivered) and special.van_id is null and special.loaded_at is null
      and (delivered is true or private.is_driven_to(special.account_id)));
end $$;

-- Lets a finished call bill special orders that have arrived since it was over: until the transaction ends, `private.owed` treats it as open.
create function private.reopen(call uuid) returns void language sql as $$
  select set_config('fieldhand.reopened', call::text, true) $$;

-- Trigger for lines of calls. By itself, a finished call doesn't bill special orders that arrive later. If more is ordered on such a call, this lets
-- it bill them after all, until the transaction ends (`private.reopen`).
create function private.order_late() returns trigger language plpgsql as $$
begin
  if exists (select from rn_visits where id = new.visit_id and status = 'complete') then perform private.reopen(new.visit_id); end if;
  return null;
end $$;
create trigger rn_visit_lines_50_late_insert after insert on rn_visit_lines
  for each row when (new.ordered > 0) execute function private.order_late();
create trigger rn_visit_lines_50_late_update after update of ordered on rn_visit_lines
  for each row when (new.ordered > greatest(old.ordered, 0)) execute function private.order_late();

-- Trigger for documents that become void or go to a driver: decides anew which of the call's documents bill which special orders. If this one had
-- billed some, a finished call can bill arrived special orders again.
create or replace function private.release_special_orders() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  had_some constant boolean := exists (select from rn_special_orders where invoice_id = new.id);
begin
  perform private.carry_special_orders(new.id);
  if had_some then perform private.reopen(new.visit_id); end if;
  return null;
end $$;

-- What a call still owes, line by line. Of what no van carries its open paper bills what lies with whoever hands that paper's goods over; what lies
-- with others has been asked for, whichever paper had it until now.
create or replace function private.owed(call uuid, free uuid[] default '{}') returns table (line uuid, part text, qty numeric, awaited boolean)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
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
      select w.part, coalesce(sum((s).qty) filter (where is_here and not is_away), 0) as here,
        coalesce(sum((s).qty) filter (where is_away), 0) as away,
        case when bool_or((s).status in ('declined', 'revoked')) then 'infinity' else coalesce(sum((s).qty) filter (where is_asked), 0) end as asked
      from (
        select w.part, w.s, h.is_here, h.is_here and i.id is not null and not private.is_at_hand(w.s, delivered) as is_away,
          not h.is_here and ((w.s).visit_id = call or i.id is null and (w.s).status = 'fulfilled' and (w.s).refused_at is null) as is_asked
        from wanted w join (select distinct ordered.part, delivered from ordered where special) o on o.part = w.part
        left join rn_invoices i on i.id = (w.s).invoice_id and i.id <> all (free)
        cross join lateral (select coalesce(case when i.id is not null then i.visit_id = call
          else (not is_over or (w.s).invoice_id is not null) and private.is_at_hand(w.s, delivered) end, false) as is_here offset 0) h) w
      where is_here or is_asked
      group by w.part
    ), billed as (
      select b.part, b.back, sum(b.qty) as qty from private.billed_on(call, free) b group by 1, 2
    ), settled as (
      -- Of a part's units, in the order of its lines, `billed` stand on paper, those up to `ready` are to be billed, and those
      -- beyond `asked` to be asked for.
      select o.*, sum(abs(o.ordered)) over (partition by o.part, o.ordered < 0 order by o.sort, o.id) as upto, coalesce(b.qty, 0) as billed,
        case when o.special then greatest(coalesce(b.qty, 0), coalesce(s.here + least(s.away, coalesce(b.qty, 0)), 0)) else 'infinity' end as ready,
        coalesce(s.asked + greatest(0, s.away - coalesce(b.qty, 0)), 0) as asked
      from ordered o left join billed b on b.part = o.part and b.back = (o.ordered < 0) left join special_order s on s.part = o.part
    )
    select s.id, s.part, u.qty, u.awaited
    from settled s
    cross join lateral (values
      (sign(s.ordered) * greatest(0, least(s.upto, s.ready) - greatest(s.upto - abs(s.ordered), s.billed)), false),
      (greatest(0, s.upto - greatest(s.upto - abs(s.ordered), s.ready + s.asked)), true)) u (qty, awaited)
    where s.special or not u.awaited;
end $$;

-- Whether a call has more to bill on paper of this kind than stands. What only others can hand over is none of its matter; and `beside` a delivery
-- that follows the call only what that can't bring.
drop function private.is_owed(uuid, rn_invoices);
create function private.is_owed(call uuid, paper rn_invoices, beside boolean default false) returns boolean language plpgsql stable as $$
begin
  return exists (
    select from private.order_of(call) o left join rn_products p on p.id = o.product_id
    where (o.kind, o.product_kind) = (paper.kind, coalesce(paper.product_kind, 'product'))
      and case when p.special_order is not true or o.qty < 0 or private.is_thrown_away(paper.account_id) then not beside else exists (
        select from rn_special_orders s
        where s.account_id = paper.account_id and s.invoice_id is null and private.is_at_hand(s, paper.status is not distinct from 'ordered')
          and not (beside and private.is_at_hand(s, true)) and private.part_of(s.product_id, s.part_no, s.distributor_id) = o.part) end);
end $$;

-- Makes a document for a call, unless a document of the same kind bills these goods already or still can. Answers the `id` of the new or the existing
-- document, and whether it was `made` for this request, now or when the request was sent before.
--   asked   `head`, `lines` and `ink` as a device holds them. A head without a `kind` names an existing document, which is submitted to the warehouse
--           if the head has the status `ordered`
--   beside  documents that the person was shown and wants left as they are
create or replace function private.raise_document(call uuid, asked jsonb, beside uuid[], out id uuid, out made boolean)
language plpgsql as $$
declare
  head constant rn_invoices := jsonb_populate_record(null::rn_invoices, asked -> 'head');
  lines constant jsonb := coalesce(asked -> 'lines', '[]');
  standing uuid[];
  free uuid[];
  beside_delivery boolean;
begin
  id := head.id;
  made := head.kind is not null;
  if made and exists (select from rn_invoices i where i.id = head.id) then
    -- The document has landed before. If its signature comes only now, it gets the lines that were signed for: the old ones are deleted here.
    if asked -> 'ink' <> 'null' and private.state_of_lines(head.id) = 'open' then delete from rn_invoice_lines where invoice_id = head.id; end if;
    -- Its lines are missing if they were deleted just now, or if an older page had sent the document without them. A void document may have lost its
    -- lines since, and gets none.
    if not exists (select from rn_invoice_lines where invoice_id = head.id)
      and exists (select from rn_invoices i where i.id = head.id and status <> 'void') then
      perform private.write_rows('rn_invoice_lines', lines);
    end if;
    return;
  end if;

  standing := array(
    select i.id from rn_invoices i
    where i.visit_id = call and i.status <> 'void' and case when made
      then i.id <> all (beside) and (i.kind, coalesce(i.product_kind, 'product')) = (head.kind, coalesce(head.product_kind, 'product'))
      else i.id = head.id end
    order by i.status = 'signed', i.created_at, i.id);
  free := array(
    select i.id from unnest(standing) with ordinality s (id, nth) join rn_invoices i using (id)
    where private.state_of_lines(i.id) = 'open' and not (made and private.is_again(i)) order by nth);
  beside_delivery := free <> '{}' and head.status is distinct from 'ordered'
    and not exists (select from rn_invoices i where i.id = any (free) and i.status <> 'ordered');
  -- A document that is signed already is always made. Any other is made if the call has none of this kind outside `beside`, or if the call owes
  -- something that no open document can bill. If it is made though the call owes nothing, somebody has agreed to a second set of documents (`again`).
  if made and (standing = '{}' or asked -> 'ink' <> 'null' or (free = '{}' or beside_delivery) and private.is_owed(call, head, beside_delivery)) then
    perform private.write_rows('rn_invoices', jsonb_build_array(asked -> 'head' || jsonb_build_object('visit_id', call,
      'account_id', private.standing_store(head.account_id), 'again', standing = '{}' and beside <> '{}' and not private.is_owed(call, head))));
    -- Beside a delivery, `private.follow_call` writes the lines later, because this document bills only what the delivery doesn't. A signed document
    -- gets its own lines.
    if not beside_delivery or asked -> 'ink' <> 'null' then perform private.write_rows('rn_invoice_lines', lines); end if;
    return;
  end if;

  made := false;
  -- An existing document takes the place of the requested one. If the requested one was for a driver to deliver, an existing draft goes to the
  -- driver. If several documents can still change, nobody can tell which of them is meant, so all stay as they are.
  id := coalesce(free[1], standing[1], id);
  if cardinality(free) = 1 then
    update rn_invoices i set status = 'ordered', ordered_at = head.ordered_at
    where i.id = free[1] and head.status = 'ordered' and i.status = 'draft' and i.kind <> 'credit';
  end if;
end $$;

-- Writes what a call orders onto those of its documents that can still change, except for those in `beside`, and settles the call
-- (`private.settle_call`). Answers null for a call without paper, otherwise
--   docs     all of the call's documents, each with its `changes` and `prices` as `private.take_over` answers them, or null if it was left as it is.
--            `says`: for a document that can't change any more, the parts of which the call's paper bills more than is ordered
--   gone     documents that were withdrawn, because no lines were left on them
--   several  kinds of which more than one document can still change. Nobody can tell which of them is meant, so none was changed
--   missing  what is ordered but on no document
--   unasked  special orders that nobody has requested yet
--   refused  why nothing was written
create or replace function private.follow_call(call uuid, beside uuid[] default '{}') returns jsonb
language plpgsql set plan_cache_mode = force_generic_plan as $$
declare
  own uuid[];
  free uuid[];
  rest uuid[];
  several text[];
  wanted private.call_line[];
  doc rn_invoices;
  changes jsonb;
  written jsonb := '{}';
  gone jsonb := '[]';
  before jsonb;
begin
  perform private.withdraw_requests(call);
  if not exists (select from rn_invoices where visit_id = call and status <> 'void') then
    perform private.settle_call(call);
    return null;
  end if;
  loop
    before := gone;
    select coalesce(array_agg(id), '{}'), coalesce(array_agg(id) filter (where n = 1 and not is_rest), '{}'),
      coalesce(array_agg(id) filter (where n = 1 and is_rest), '{}'), coalesce(array_agg(distinct kind) filter (where n > 1), '{}')
    into own, free, rest, several
    from (
      select id, kind, count(*) over (partition by kind, coalesce(product_kind, 'product'), status = 'ordered') as n,
        status <> 'ordered' and bool_or(status = 'ordered') over (partition by kind, coalesce(product_kind, 'product')) as is_rest
      from rn_invoices i where visit_id = call and id <> all (beside) and private.state_of_lines(id) = 'open' and not private.is_again(i)) o;
    wanted := array(select o from private.order_of(call, free) o);
    -- The rep's own document beside a delivery (`rest`) comes last: it bills what the delivery leaves.
    for doc in select * from rn_invoices where id = any (free || rest) order by id = any (rest), created_at, id loop
      changes := private.take_over(doc, case when doc.id = any (rest) then array(select o from private.order_of(call, array[doc.id]) o) else wanted end);
      written := jsonb_build_object(doc.id, changes) || written;
      -- A document without lines is withdrawn if its lines were taken off just now, or if it was made just now and the delivery beside it bills
      -- everything. Any other one still waits for its lines, because older pages send them in a request of their own.
      if (changes -> 'changes' <> '[]' or doc.id = any (rest) and doc.document_no = doc.id::text)
        and not exists (select from rn_invoice_lines where invoice_id = doc.id) then
        perform private.withdraw_paper(doc);
        gone := gone || jsonb_build_object('id', doc.id, 'kind', doc.kind, 'document_no', doc.document_no);
      end if;
    end loop;
    -- A document of a second set counts once the older document of its kind is gone (`private.is_again`). So if one has gone, all are written again.
    exit when gone = before;
  end loop;
  perform private.settle_call(call);
  return (
    with asked as (
      select private.part_of(product_id, part_no, distributor_id) as part, ordered < 0 as back, sum(abs(ordered)) as qty
      from rn_visit_lines where visit_id = call and ordered <> 0 group by 1, 2
    ), billed as (
      select document, part, back, min(part_no) as part_no, min(sort) as sort, sum(qty) as qty, sum(sum(qty)) over (partition by part, back) as total
      from private.billed_on(call, '{}') group by document, part, back
    ), told as (
      select document, jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', trim_scale(b.qty)) order by sort) as says
      from billed b left join asked a using (part, back) where total > coalesce(a.qty, 0) and document <> all (own) group by document
    )
    select jsonb_build_object(
      'docs', coalesce((
        select jsonb_agg(jsonb_build_object('id', id, 'kind', kind, 'status', status, 'document_no', document_no,
            'signed_at', signed_at, 'pulled_at', pulled_at,
            'lines', (select count(*) from rn_invoice_lines where invoice_id = i.id),
            'changes', written -> id::text -> 'changes', 'prices', written -> id::text -> 'prices', 'says', coalesce(says, '[]'))
          order by created_at, id)
        from rn_invoices i left join told on document = id where visit_id = call and status <> 'void'), '[]'),
      'gone', gone,
      'several', to_jsonb(several),
      'missing', (
        select coalesce(jsonb_agg(trim_scale(abs(qty)) || ' × ' || ordered_as), '[]') from unnest(wanted) w
        where w.kind <> 'request' and w.kind <> all (several) and not exists (
          select from rn_invoices where id = any (free) and (kind, coalesce(product_kind, 'product')) = (w.kind, w.product_kind))),
      'unasked', (select coalesce(jsonb_agg(trim_scale(qty) || ' × ' || ordered_as), '[]') from unnest(wanted) where kind = 'request')));
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  perform private.settle_call(call);
  return '{"docs": [], "gone": [], "several": [], "missing": [], "unasked": []}' || jsonb_build_object('refused', sqlerrm);
end $$;

-- Opens a call at each store whose special orders have arrived, so that somebody delivers them. The call has no paper yet. It orders as much as the
-- store had requested, even if more has come. If the store has an open call, no other one is made, because that call's sheet fills in arrived goods
-- by itself.
-- `arrived`: an array of objects, each with the `id` of a special order.
create or replace function private.open_calls(arrived jsonb) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store record;
  call uuid;
begin
  for store in
    select a.id, a.distributor_id, a.territory_id, private.today(a.distributor_id) as today, jsonb_agg(c) as goods,
           (select coalesce(max(sort), 0) from rn_account_products where account_id = a.id) as shelf_end
    from jsonb_to_recordset(arrived) c (id uuid)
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
    select store.distributor_id, call, coalesce(shelf.part_no, p.part_no, o.part_no), (array_agg(p.id))[1], max(shelf.par), sum(o.qty),
           coalesce(max(shelf.sort), store.shelf_end + 1)
    from jsonb_to_recordset(store.goods) c (id uuid)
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

-- What a store turns down comes off the order of its open calls, wherever that was said: they would bill it, or ask for it anew. What is on paper
-- stays with that, and what its shelf wants of an ordinary part stays ordered.
create function private.take_off_order() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  gone record;
  call uuid;
  billed numeric;
begin
  for gone in
    select o.account_id, part, coalesce(bool_or(special_order), false) as is_special, sum(o.qty) as qty,
      bool_or(t.status = 'requested') as waits
    from written t join rn_special_orders o on o.id = special_order_id
    cross join lateral (select private.part_of(o.product_id, o.part_no, o.distributor_id) as part) its
    left join rn_products p on p.id::text = part
    group by 1, 2 order by 1, 2
  loop
    -- A call that nobody has begun is trimmed as the special order closes, which may have happened by now.
    for call in
      select id from rn_visits
      where account_id = gone.account_id and status = 'open' and source = 'app' and (gone.waits or visited_by is not null) order by id for no key update
    loop
      select coalesce(sum(qty), 0) into billed from private.billed_on(call, '{}') where part = gone.part and not back;
      update rn_visit_lines l set ordered = l.ordered - off
      from (
        select id, least(upto, billed + gone.qty) - greatest(upto - ordered, billed) as off
        from (
          select id, ordered, sum(ordered) over (order by sort, id) as upto, sum(ordered) over () as wanted
          from rn_visit_lines where visit_id = call and ordered > 0 and private.part_of(product_id, part_no, distributor_id) = gone.part) w
        where gone.is_special or wanted = gone.qty) o
      where l.id = o.id and off > 0;
      if found then
        -- A sheet that is open on it hears of that with its next save.
        update rn_visits set updated_at = updated_at + interval '1 millisecond' where id = call;
        perform private.settle_call(call);
      end if;
    end loop;
  end loop;
  return null;
end $$;
create trigger rn_special_order_turndowns_20_order after insert on rn_special_order_turndowns referencing new table as written
  for each statement execute function private.take_off_order();

-- A finished call counts on what has come in. Where another one bills that, or its store turns it down, it would open again and ask for it anew.
create function private.take_off_finished() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  gone constant text := private.part_of(new.product_id, new.part_no, new.distributor_id);
  call uuid;
begin
  for call in
    select id from rn_visits v
    where account_id = new.account_id and status = 'complete' and source = 'app'
      and id is distinct from (select visit_id from rn_invoices where id = new.invoice_id)
      and exists (select from rn_invoices where visit_id = v.id and status <> 'void')
      -- After years most have all of it on paper, and owe none.
      and (select sum(ordered) from rn_visit_lines where visit_id = v.id and ordered > 0 and private.part_of(product_id, part_no, distributor_id) = gone)
        > (select coalesce(sum(qty), 0) from private.billed_on(v.id, '{}') where part = gone and not back)
  loop
    update rn_visit_lines l set ordered = ordered - o.qty from private.owed(call) o where id = line and part = gone and awaited and o.qty > 0;
    if found then update rn_visits set updated_at = updated_at + interval '1 millisecond' where id = call; end if;
  end loop;
  return null;
end $$;
create trigger rn_special_orders_70_finished after update on rn_special_orders for each row
  when (old.invoice_id is null and new.invoice_id is not null or old.refused_at is null and new.refused_at is not null)
  execute function private.take_off_finished();

-- Suggests what a territory's van should load for the calls of `p_days` days, beginning with `p_from`: what they need, less what is on the van and
-- what its open load tickets bring. Answers each part with the quantity to load (`load_qty`) and the figures behind it.
--   p_pct     a factor for what calls usually take: 1.5 is half as much again
--   p_ticket  the load ticket that is being filled. At most its special orders count as coming, because its other lines are suggested anew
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
    join rn_stock_docs d on d.location_id = v.id and d.kind = 'load' and d.status = 'draft'
    join rn_stock_doc_lines l on l.stock_doc_id = d.id and (d.id is distinct from p_ticket or l.special_order_id is not null)
      -- The goods of a special order are for its store alone, so they cover no other order. But once the rep has taken over the store's delivery from
      -- a driver, its call orders these goods, too, and they count.
      and not exists (select from rn_special_orders o where o.id = l.special_order_id and private.is_set_aside(o) and not private.is_carried(account_id))
    left join private.product_of(l.part_no) p on true
    where v.territory_id = p_territory
    group by 1
  ) t using (part_no),
  lateral (select committed + forecast - greatest(on_hand, 0) - coalesce(coming, 0) as need) n
  where need > 0 $$;
