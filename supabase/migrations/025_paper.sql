-- Two acts: making a call's paper, and having it signed, with payment and handover. Each is written as a whole or not at all. It can be sent again
-- without harm, because all ids are made on the device. People who do this at once take turns, so each sees what the others have written.
set local check_function_bodies = off;

-- Whether an error is a refusal: the same request would meet it again. Any other error, a deadlock for instance, is left to the client, which can
-- send the whole request again. `state`: the error's SQLSTATE.
create function private.is_refusal(state text) returns boolean language sql immutable parallel safe as $$
  select state !~ '^(40|53|54|55|57|58|XX)' $$;

-- Inserts rows from JSON into a table. Only the columns that they name are written; the others get their defaults, as if a page had sent the rows.
-- `known_by`: the columns of a unique key. A row that is on file under the same key is updated.
create function private.write_rows(into_table regclass, sent jsonb, known_by text default null) returns void language plpgsql as $$
declare
  brought text[] := array(select distinct quote_ident(name) from jsonb_array_elements(sent) line, jsonb_object_keys(line) name);
begin
  if brought = '{}' then return; end if;
  -- Rows that have waited on a device may name a product that was deleted meanwhile. They are written without it.
  if 'product_id' = any (brought) then
    sent := (
      select jsonb_agg(line || jsonb_build_object('product_id', (select id from rn_products where id = (line ->> 'product_id')::uuid)) order by nth)
      from jsonb_array_elements(sent) with ordinality a (line, nth));
  end if;
  execute format('insert into %s (%s) select %2$s from jsonb_populate_recordset(null::%1$s, $1)', into_table, array_to_string(brought, ', '))
    || coalesce(' on conflict (' || known_by || ') do update set '
      || (select string_agg(name || ' = excluded.' || name, ', ') from unnest(brought) name), '') using sent;
end $$;

-- The van

-- The van that a document's goods come from. While the document isn't signed, that is the van of the store's territory. A signed document names the
-- territory itself, because the store may be in another one by now.
create function private.giving_van(document rn_invoices) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (
    select id from rn_stock_locations where active and territory_id = case
      when document.signature is not null or document.signed_on_paper then document.territory_id
      else (select territory_id from accounts where id = document.account_id) end);
end $$;

-- Locks a van until the transaction ends. Whoever takes goods off it, or counts it, waits for the others, and then sees what is left.
create function private.lock_van(van uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('van ' || van, 0)) $$;

-- Trigger for documents that take goods off a van: locks the van, so that people who do this at the same moment take turns.
create function private.take_turns() returns trigger language plpgsql as $$
begin
  perform private.lock_van(private.giving_van(new));
  return new;
end $$;
create trigger rn_invoices_25_van before update on rn_invoices for each row
  when (old.status = 'draft' and new.status = 'issued') execute function private.take_turns();

-- What the van lacks if these documents are submitted in this order. Only drafts of invoices count. Answers
--   short    the lines for which too little is left: `id`, `part`, and `by`, how many units are missing for this line and for those of the same part
--            before it, however they write the part number. A part that was never counted or loaded there is never short
--   allowed  how many units a line may lack
--   stops    whether a line lacks more than that, and the distributor allows no stock below 0
create function private.check_van(documents uuid[]) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp set plan_cache_mode = force_generic_plan as $$
begin
  return (
    with document as materialized (
      select i.id, place, private.giving_van(i) as van from unnest(documents) with ordinality d (id, place) join rn_invoices i using (id)
      where i.status = 'draft' and i.kind = 'product'
    ), line as materialized (
      select l.id, l.part_no, l.qty, place, l.sort, van, l.distributor_id, p.part_no as own,
             private.part_of(p.id, l.part_no, l.distributor_id) as part,
             array[private.part_name(null, coalesce(p.part_no, l.part_no)), private.part_name(null, p.part_short)] as names
      from document d
      join rn_invoice_lines l on l.invoice_id = d.id
      left join rn_products p on p.id = coalesce(l.product_id, (select id from private.product_of(l.part_no, l.distributor_id)))
    ), on_hand as (
      select van, part, sum(s.qty) as qty
      from (select distinct van, part, own, names, distributor_id from line) l
      -- Looking up a number in the catalogue takes time. So that is only done for numbers that may mean the part, and differ from its own number.
      join private.stock s on s.location_id = van and s.name = any (names)
      where s.part_no = own or private.part_of(null, s.part_no, distributor_id) = part
      group by van, part having bool_or(s.known)
    ), short as (
      select l.*, sum(l.qty) over (partition by van, part order by place, sort, id) - h.qty as by from line l join on_hand h using (van, part)
    ), rules as (
      select coalesce(max(short_van_allowance), 0) as allowed, coalesce(bool_or(allow_negative_stock), false) as below_zero
      from rn_distributor_settings where distributor_id = private.my_distributor()
    )
    select jsonb_build_object(
      'short', coalesce(jsonb_agg(jsonb_build_object('id', id, 'part', part_no, 'by', trim_scale(by)) order by place, sort, id) filter (where by > 0), '[]'),
      'allowed', max(allowed), 'stops', coalesce(bool_or(by > allowed and not below_zero), false))
    from rules left join short on true);
end $$;

-- Reading a document

create function private.store_of(document uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (select account_id from rn_invoices where id = document);
end $$;

-- All that a document's screen shows, and what signing it asks for; null for one that is out of reach.
create function rn_paper(p_id uuid) returns jsonb language plpgsql stable as $$
begin
  perform private.look_into(private.store_of(p_id));
  return (
    select jsonb_build_object(
      'doc', to_jsonb(i),
      'lines', (select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_invoice_lines l where invoice_id = i.id),
      'payments', (select coalesce(jsonb_agg(p order by created_at, id), '[]') from rn_payments p where invoice_id = i.id),
      'mark', private.mark(i),
      'call', (
        select jsonb_agg(c order by created_at, id) from (
          select id, kind, product_kind, status, document_no, doc_date, week_ending, customer_po, notes, signed_at, signed_on_paper, received_by,
                 ordered_at, pulled_at, delivered_at, voided_at, created_at, private.mark(d) as mark,
                 to_jsonb(own) as payment, (
                   select coalesce(jsonb_agg(p order by created_at, id), '[]') from rn_payments p
                   where invoice_id = d.id and id is distinct from (own).id) as booked, (
                   select coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty, 'unit_price', unit_price, 'amount', amount) order by sort, id), '[]')
                   from rn_invoice_lines where invoice_id = d.id) as lines
          from rn_invoices d
          left join lateral (
            select p as own from rn_payments p where invoice_id = d.id and not private.is_booked(p) order by created_at, id limit 1) stated on true
          where d.id = i.id or d.visit_id = i.visit_id) c),
      'visit', (select status from rn_visits where id = i.visit_id),
      'store', (
        select jsonb_build_object('pay_method', pay_method, 'terms', terms, 'internal_kind', internal_kind, 'independent', exists (
          select from rn_account_types where id = account_type_id and name ~* 'independent'))
        from rn_account_settings where account_id = i.account_id),
      'last', (
        select paid_by from rn_invoices where account_id = i.account_id and id <> i.id and paid_by is not null
        order by signed_at desc nulls last limit 1),
      'signers', (
        select coalesce(jsonb_agg(jsonb_build_object('name', name, 'kind', kind, 'retired_at', retired_at, 'sort', sort) order by sort), '[]')
        from rn_account_employees where account_id = i.account_id),
      'waiting', (select coalesce(jsonb_agg(w order by created_at, id), '[]') from rn_waiting_money w where account_id = i.account_id),
      'kinds', (
        select coalesce(jsonb_object_agg(id, kind), '{}') from rn_products
        where id in (select product_id from rn_invoice_lines where invoice_id = i.id))
    ) || private.check_van(array[i.id])
    from rn_invoices i where i.id = p_id);
end $$;

-- A call's existing paper follows its order

-- The price list for parts that aren't on a store's shelf: the store's own. A throw-away account without a list gets the one that most stores of its
-- territory have, because what is written off needs a value, too.
create function private.value_list(store uuid) returns uuid language plpgsql stable as $$
begin
  return (
    select coalesce(s.price_list_id, case when s.internal_kind = 'writeoff' then (
      select o.price_list_id from accounts a join rn_account_settings o on o.account_id = a.id
      where a.territory_id = own.territory_id and a.archived_at is null and o.internal_kind is null and o.price_list_id is not null
      group by o.price_list_id order by count(*) desc, min(a.id::text) limit 1) end)
    from accounts own join rn_account_settings s on s.account_id = own.id
    where own.id = store);
end $$;

-- Whether a store is a throw-away account that takes what is written off.
create function private.is_thrown_away(store uuid) returns boolean language plpgsql stable as $$
begin
  return exists (select from rn_account_settings where account_id = store and internal_kind = 'writeoff');
end $$;

-- Whether a document was made beside an older one of its kind, for the same goods, because the rep wanted both, and the older one isn't void. Such a
-- document doesn't count as billing what the call orders, and saves never change it.
create function private.is_again(document rn_invoices) returns boolean language plpgsql stable as $$
begin
  return document.again and exists (
    select from rn_invoices o where o.visit_id = document.visit_id and o.status <> 'void' and o.created_at < document.created_at
      and (o.kind, coalesce(o.product_kind, 'product')) = (document.kind, coalesce(document.product_kind, 'product')));
end $$;

-- What the documents of a call bill, line by line. Void documents don't count, nor does a document that was made beside an older one for the same
-- goods (`private.is_again`). `free`: further documents that don't count, because they are being rewritten. `qty`: what was asked for,
-- also if the warehouse had less. `back`: whether the goods come back.
-- The plan is kept (`force_generic_plan`), because planning the query anew each time takes longer than running it.
create function private.billed_on(call uuid, free uuid[]) returns table (document uuid, part_no text, sort integer, part text, back boolean, qty numeric)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
begin
  return query
    select i.id, l.part_no, l.sort, private.part_of(coalesce(v.product_id, l.product_id), coalesce(v.part_no, l.part_no), l.distributor_id),
      i.kind = 'credit', abs(coalesce(l.qty_asked, l.qty))
    from rn_invoices i
    join rn_invoice_lines l on l.invoice_id = i.id
    -- Paper may bill a part under another number than the count sheet's. The call's line tells which part it is.
    left join rn_visit_lines v on v.id = l.visit_line_id
    where i.visit_id = call and i.status <> 'void' and i.id <> all (free) and not private.is_again(i);
end $$;

-- What a call still owes, line by line: what it orders less what its paper bills, never below nothing. Of what no van carries that much is billed as
-- has arrived and is at hand; the rest is `awaited`: asked for and not billed, so it is owed until somebody has asked. After the call is over an
-- arrival goes with the next one, also where a second set of paper opens it again.
create function private.owed(call uuid, free uuid[] default '{}') returns table (line uuid, part text, qty numeric, awaited boolean)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
  is_over constant boolean := visit.status = 'complete' or exists (
    select from rn_invoices i where visit_id = call and i.status <> 'void' and private.is_again(i));
begin
  return query
    with ordered as materialized (
      select l.id, l.sort, l.ordered, private.part_of(l.product_id, l.part_no, l.distributor_id) as part,
        l.ordered > 0 and coalesce(p.special_order, false) and not private.is_thrown_away(visit.account_id) as special
      from rn_visit_lines l left join rn_products p on p.id = l.product_id
      where l.visit_id = call and l.ordered <> 0
    ), special_order as (
      select s.part, coalesce(sum(s.qty) filter (where is_here), 0) as here,
        case when bool_or(s.status in ('declined', 'revoked')) then 'infinity' else coalesce(sum(s.qty) filter (where is_asked), 0) end as asked
      from (
        select private.part_of(s.product_id, s.part_no, s.distributor_id) as part, s.qty, s.status, h.is_here,
          not h.is_here and (s.visit_id = call or i.id is null and s.status = 'fulfilled' and s.refused_at is null) as is_asked
        from rn_special_orders s left join rn_invoices i on i.id = s.invoice_id
        cross join lateral (select coalesce(i.visit_id = call or i.id is null and not is_over and private.is_at_hand(s), false) as is_here) h
        where s.account_id = visit.account_id and exists (select from ordered where special)) s
      where is_here or is_asked
      group by s.part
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

-- Whether the store has bought something on a call, or waits for the credit memo for goods that it gave back. Such a call can't be closed as one
-- without a sale.
create function private.has_bought(call uuid) returns boolean language plpgsql stable as $$
begin
  return exists (select from rn_visit_lines where visit_id = call and ordered > 0) or exists (
    select from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
    where i.visit_id = call and i.status <> 'void' and i.kind <> 'credit' and l.qty > 0) or exists (
    select from private.owed(call) where qty < 0);
end $$;

-- Sets a call's status by its paper: complete once all of it is signed and the call owes nothing, otherwise open. To be called after every change
-- that may matter to this. A call without paper keeps the status that its rep gave it. `was_taken_off`: the call may just have lost its last
-- document. Without paper it is then open again, or complete if the rep had noted that nothing was sold.
create function private.settle_call(call uuid, was_taken_off boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  visit rn_visits;
  says text;
begin
  -- Locked before its paper is read, so that of two documents submitted at once the second sees the first.
  select * into visit from rn_visits where id = call for no key update;
  -- Closed for want of a sale it is open again.
  if visit.outcome is not null and private.has_bought(call) then
    visit.outcome := null; visit.outcome_reason := null; visit.status := 'open';
  end if;
  says := coalesce(private.status_by_paper(call), case when not was_taken_off then visit.status when visit.outcome = 'no_sale' then 'complete' else 'open' end);
  update rn_visits set status = says, outcome = visit.outcome, outcome_reason = visit.outcome_reason
  where id = call and (status, outcome) is distinct from (says, visit.outcome);
end $$;

-- Trigger that sets a call's status anew when one of its special orders is requested, changed, declined, revoked or deleted, because this changes
-- what the call owes.
create function private.settle_request() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.settle_call(coalesce(new.visit_id, old.visit_id));
  return null;
end $$;
create trigger rn_special_orders_60_settle after delete on rn_special_orders for each row execute function private.settle_request();
create trigger rn_special_orders_61_settle after insert on rn_special_orders for each row
  when (new.status = 'requested') execute function private.settle_request();
create trigger rn_special_orders_62_settle after update on rn_special_orders for each row
  when (old.status = 'requested' and old.qty <> new.qty or old.status <> new.status and new.status in ('declined', 'revoked'))
  execute function private.settle_request();

-- A line that a call still has to bill or to request, as `private.order_of` answers it.
create type private.call_line as (
  kind text, product_kind text, part text, ordered_as text, visit_line_id uuid, part_no text, product_id uuid, description text, oem boolean,
  qty numeric, unit_price numeric, unit_incentive numeric, note text);

-- What a call still owes, as lines for its documents. `free`: documents that don't count as billing anything, because they are being rewritten.
--   kind, product_kind  which document bills the line. The kind `request` is for special orders that have still to be requested
--   ordered_as          the part number on the count sheet
--   part_no             the part number for the document
-- A new column also has to be added to `private.call_line`, to `private.take_over`, and to the page's `visit/paper/build.ts`, which makes paper on
-- the device.
create function private.order_of(call uuid, free uuid[] default '{}') returns setof private.call_line
language plpgsql stable set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
  thrown constant boolean := private.is_thrown_away(visit.account_id);
  list constant uuid := private.value_list(visit.account_id);
begin
  return query
    with price as materialized (
      select private.part_of(product_id, part_no, visit.distributor_id) as part, part_no, container_cost, incentive_per_container
      from rn_account_pricing where account_id = visit.account_id
    )
    select case when o.awaited then 'request' when o.qty < 0 then 'credit' when is_oem then 'oem' else 'product' end,
      case when thrown and o.qty > 0 and not is_oem then coalesce(p.kind, 'product') else 'product' end,
      o.part, l.part_no, l.id, coalesce(p.bill_no, l.part_no), l.product_id, p.description, is_oem, o.qty,
      coalesce(c.container_cost, (select price from rn_current_prices where price_list_id = list and product_id = p.id and not is_oem)),
      c.incentive_per_container, l.note
    from private.owed(call, free) o
    join rn_visit_lines l on l.id = o.line
    left join rn_products p on p.id = l.product_id
    cross join lateral (select coalesce(p.oem, '') <> '' as is_oem) k
    left join lateral (select * from price where not is_oem and part = o.part order by part_no = l.part_no desc limit 1) c on true
    where o.qty <> 0
    order by l.sort, l.id;
end $$;

-- Rewrites the lines of a document to what its call has to bill. `wanted`: what `private.order_of` answers; only the lines for this kind of document
-- count. Answers `changes`, the parts with another quantity than before, and `prices`, the parts that cost something else by now. A line keeps the
-- price that it was made with.
create function private.take_over(document rn_invoices, wanted private.call_line[]) returns jsonb language plpgsql as $$
declare
  answer jsonb;
begin
  with line as materialized (
    select *, ordinality as nth from unnest(wanted) with ordinality
    where (kind, product_kind) = (document.kind, coalesce(document.product_kind, 'product'))
  ), there as materialized (
    select *, private.part_of(product_id, part_no, distributor_id) as part, coalesce(qty_asked, qty) as asks
    from rn_invoice_lines where invoice_id = document.id
  ), own as materialized (
    select nth, id from line join there using (visit_line_id)
  ), pair as materialized (
    select * from own
    union all
    -- A document's line may name a line of the call that a later save has replaced. Then it belongs to the call's line for the same part.
    select nth, id
    from (select nth, part, row_number() over (partition by part order by nth) as of_part from line where nth not in (select nth from own)) l
    join (select id, part, row_number() over (partition by part order by sort) as of_part from there where id not in (select id from own)) t
      using (part, of_part)
  ), changed as (
    -- If another quantity is ordered now, it doesn't count any more that the warehouse had too little for the former one.
    update rn_invoice_lines l set visit_line_id = w.visit_line_id, note = w.note, qty = case when asks = w.qty then l.qty else w.qty end,
      qty_asked = case when asks = w.qty then l.qty_asked end, short_note = case when asks = w.qty then l.short_note end,
      unit_price = coalesce(l.unit_price, w.unit_price), unit_incentive = case when l.unit_price is null then w.unit_incentive else l.unit_incentive end
    from pair join line w using (nth) join there t using (id)
    where l.id = t.id and ((t.visit_line_id, t.note, asks) is distinct from (w.visit_line_id, w.note, w.qty)
      or t.unit_price is null and w.unit_price is not null)
  ), added as (
    insert into rn_invoice_lines (distributor_id, invoice_id, visit_line_id, part_no, product_id, description, oem, qty, unit_price, unit_incentive,
                                  note, sort)
    select document.distributor_id, document.id, visit_line_id, part_no, product_id, description, oem, qty, unit_price, unit_incentive, note,
      (select coalesce(max(sort), -1) from there) + row_number() over (order by nth)
    from line where nth not in (select nth from pair)
  ), gone as (
    delete from rn_invoice_lines where invoice_id = document.id and id not in (select id from pair)
  ), compared as (
    select row_number() over (order by nth, t.sort) as place, coalesce(t.part_no, w.part_no) as part_no, t.id is not null as stood,
      t.qty as was, asks, w.qty as now, not w.oem and w.unit_price is null as unpriced,
      t.unit_price + coalesce(t.unit_incentive, 0) as billed, w.unit_price + coalesce(w.unit_incentive, 0) as costs
    from line w left join pair using (nth) full join there t using (id)
  )
  select jsonb_build_object(
    'changes', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'was', trim_scale(was), 'now', trim_scale(now),
      'unpriced', not stood and unpriced) order by place) filter (where asks is distinct from now), '[]'),
    'prices', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'was', billed, 'now', costs) order by place)
      filter (where stood and costs is not null and billed is distinct from costs), '[]'))
  into answer from compared;
  return answer;
end $$;

-- Withdraws a document that bills nothing any more. It becomes void, so money that was taken for it waits for the store's next invoice. The person
-- who made it is told, unless that is the person who is saving now. A document that has no number yet was made in this very request, and is deleted.
create function private.withdraw_paper(paper rn_invoices) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if paper.document_no = paper.id::text then
    delete from rn_invoices where id = paper.id;
  else
    update rn_invoices set status = 'void', unread_by = nullif(raised_by, auth.uid()) where id = paper.id;
  end if;
end $$;

-- Tells the people who made these documents, except for the one who is saving now, that the call's paper bills more than the call orders. If two of
-- the documents bill the same goods, the office is told, too (`billed_twice`), and has to settle it.
create function private.tell_others(documents uuid[]) returns void language sql security definer set search_path = public, pg_temp as $$
  update rn_invoices i set unread_by = case when raised_by <> auth.uid() then raised_by else unread_by end, billed_twice = exists (
    select from private.billed_on(visit_id, '{}') own join private.billed_on(visit_id, '{}') other using (part, back)
    where own.document = i.id and other.document <> i.id and other.document = any (documents))
  where id = any (documents) $$;

-- Deletes a call's requests for special orders whose parts it doesn't order any more. Requests that somebody has decided stay.
create function private.withdraw_requests(call uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from rn_special_orders o where visit_id = call and status = 'requested' and not exists (
    select from rn_visit_lines l where l.visit_id = call and ordered > 0
      and private.part_of(l.product_id, l.part_no, l.distributor_id) = private.part_of(o.product_id, o.part_no, o.distributor_id));
end $$;

-- Writes what a call still has to bill onto its paper that is the rep's own, but for `beside`, and settles the call. Answers null for a call
-- without paper, else
--   docs     of each document its `changes` and `prices`, null where it was left as it is, and what it `says` of parts that are billed too often
--   gone     documents on which nothing was left
--   several  kinds of which more than one document is still open, so that nobody can tell which is meant
--   missing  what is ordered and stands on no paper
--   unasked  special orders that nobody has asked for
--   refused  why nothing was written
create function private.follow_call(call uuid, beside uuid[] default '{}') returns jsonb
language plpgsql set plan_cache_mode = force_generic_plan as $$
declare
  own uuid[];
  free uuid[];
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
    select coalesce(array_agg(id), '{}'), coalesce(array_agg(id) filter (where n = 1), '{}'), coalesce(array_agg(distinct kind) filter (where n > 1), '{}')
    into own, free, several
    from (
      select id, kind, count(*) over (partition by kind, coalesce(product_kind, 'product')) as n
      from rn_invoices i where visit_id = call and id <> all (beside) and private.state_of_lines(id) = 'open' and not private.is_again(i)) o;
    wanted := array(select o from private.order_of(call, free) o);
    for doc in select * from rn_invoices where id = any (free) order by created_at, id loop
      changes := private.take_over(doc, wanted);
      written := jsonb_build_object(doc.id, changes) || written;
      -- One that came without lines still waits for them.
      if changes -> 'changes' <> '[]' and not exists (select from rn_invoice_lines where invoice_id = doc.id) then
        perform private.withdraw_paper(doc);
        gone := gone || jsonb_build_object('id', doc.id, 'kind', doc.kind, 'document_no', doc.document_no);
      end if;
    end loop;
    -- Where one went, what was made a second time by consent counts from now on.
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

-- Raising a call's paper

-- Whether a call has more to bill on paper of this kind than stands.
create function private.is_owed(call uuid, paper rn_invoices) returns boolean language plpgsql stable as $$
begin
  return exists (select from private.order_of(call) where (kind, product_kind) = (paper.kind, coalesce(paper.product_kind, 'product')));
end $$;

-- Makes one document of a call, or finds the one that stands for it.
create function private.raise_document(call uuid, asked jsonb, beside uuid[], out id uuid, out made boolean)
language plpgsql as $$
declare
  head constant rn_invoices := jsonb_populate_record(null::rn_invoices, asked -> 'head');
  lines constant jsonb := coalesce(asked -> 'lines', '[]');
  standing uuid[];
  free uuid[];
begin
  id := head.id;
  made := head.kind is not null;
  if made and exists (select from rn_invoices i where i.id = head.id) then
    -- It landed before, perhaps without its ink: that goes onto the lines that were signed for.
    if asked -> 'ink' <> 'null' and private.state_of_lines(head.id) = 'open' then delete from rn_invoice_lines where invoice_id = head.id; end if;
    -- Or without its lines: older devices send those by themselves. Void paper may have lost them since.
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
  -- Paper that somebody has signed for is made whatever stands, and more is billed beside what is fixed. Where nothing more is ordered, somebody
  -- has agreed to a second set.
  if made and (standing = '{}' or asked -> 'ink' <> 'null' or free = '{}' and private.is_owed(call, head)) then
    perform private.write_rows('rn_invoices', jsonb_build_array(asked -> 'head' || jsonb_build_object('visit_id', call,
      'account_id', private.standing_store(head.account_id), 'again', standing = '{}' and beside <> '{}' and not private.is_owed(call, head))));
    perform private.write_rows('rn_invoice_lines', lines);
    return;
  end if;

  made := false;
  -- Of several that are still the rep's own nobody can tell which is meant.
  id := coalesce(free[1], standing[1], id);
  if cardinality(free) = 1 then
    update rn_invoices i set status = 'ordered', ordered_at = head.ordered_at
    where i.id = free[1] and head.status = 'ordered' and i.status = 'draft' and i.kind <> 'credit';
  end if;
end $$;

-- Requests a special order for a call, and answers in words what became of it. If the call already has an undecided or approved request for the part,
-- only units that are still missing are requested. They are added to that request if it is undecided and the person's own; otherwise they get a
-- request of their own.
create function private.ask_for(asked rn_special_orders) returns text language plpgsql as $$
declare
  its_part constant text := private.part_of(asked.product_id, asked.part_no, asked.distributor_id);
  stands rn_special_orders;
  more numeric;
begin
  if exists (select from rn_special_orders where id = asked.id) then return 'requested'; end if;
  select * into stands from rn_special_orders
  where visit_id = asked.visit_id and account_id = asked.account_id and status in ('requested', 'approved')
    and private.part_of(product_id, part_no, distributor_id) = its_part
  order by status = 'requested' and auth.uid() in (requested_by, raised_by) desc limit 1;
  if stands.id is not null then
    more := (select sum(qty) from private.owed(asked.visit_id) where awaited and part = its_part);
    if coalesce(more, 0) = 0 then return 'already requested'; end if;
    asked.qty := more;
    if stands.status = 'requested' and auth.uid() in (stands.requested_by, stands.raised_by) then
      update rn_special_orders set qty = qty + more where id = stands.id;
      -- If the request wasn't found, somebody has just decided it.
      if found then return 'requested'; end if;
    end if;
  end if;
  insert into rn_special_orders (id, distributor_id, account_id, product_id, part_no, description, qty, needed_by, note, visit_id, requested_by)
  values (asked.id, asked.distributor_id, asked.account_id, asked.product_id, asked.part_no, asked.description, asked.qty, asked.needed_by,
          asked.note, asked.visit_id, asked.requested_by);
  return 'requested';
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  return 'NOT REQUESTED — ' || sqlerrm;
end $$;

-- Records lost sales on a finished call: what the van lacked comes off its order. Nothing else is saved, because the sheet of such a call is
-- read-only. `lost`: the `lines` with lost sales, and `seen`, the call's `updated_at` when the page read it. If somebody has saved the call since,
-- nothing is written, and `newer` has the lines on file, as in the answer of `rn_visit_save`.
create function private.lose_sales(call uuid, lost jsonb) returns jsonb language plpgsql as $$
declare
  stands rn_visits;
begin
  select * into stands from rn_visits where id = call for no key update;
  if stands.updated_at <> (lost ->> 'seen')::timestamptz
    or exists (select from jsonb_array_elements(lost -> 'lines') l
               where not exists (select from rn_visit_lines where visit_id = call and id = (l ->> 'id')::uuid)) then
    return jsonb_build_object('visit', stands, 'newer', (
      select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_visit_lines l where visit_id = call));
  end if;
  update rn_visit_lines l set ordered = s.ordered, lost_qty = s.lost_qty, lost_unit_value = s.lost_unit_value
  from jsonb_populate_recordset(null::rn_visit_lines, lost -> 'lines') s
  where l.id = s.id and (l.ordered, l.lost_qty, l.lost_unit_value) is distinct from (s.ordered, s.lost_qty, s.lost_unit_value);
  return jsonb_build_object('visit', stands, 'newer', null);
end $$;

-- Gives new documents their numbers, in their order, and answers `answer` with these numbers. Until then, a document has its id in place of a number.
-- This is the last step of a request: numbers have no gaps, so everybody else who needs one has to wait until this transaction ends.
create function private.number_paper(answer jsonb) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  doc record;
  number text;
  written text := answer;
begin
  -- Adds up now what was left for the end of the transaction (`private.due_sums`), so that others don't wait for that, too.
  set constraints all immediate;
  for doc in
    select id, distributor_id
    from rows from (jsonb_to_recordset(answer -> 'docs') as (id uuid)) with ordinality made (id, nth) join rn_invoices using (id)
    where document_no = id::text order by nth
  loop
    perform private.await_number(doc.distributor_id);
    number := private.next_number(doc.distributor_id);
    update rn_invoices set document_no = number where id = doc.id;
    written := replace(written, format('"document_no": "%s"', doc.id), '"document_no": ' || to_json(number));
  end loop;
  return written;
end $$;

-- Saves a call and makes all of its paper. If a document is refused, none is made, but the save stays, because it is the rep's work. If somebody else
-- has saved the call since it was `seen`, nothing is written, and the answer is that of `rn_visit_save`. Any other answer is described in the page's
-- `data/raise.ts`.
--   p_docs      the documents in the order in which they are made, each with `head` and `lines`, and with `ink` if it was signed without signal. A
--               head without a `kind` names an existing document, which is submitted to the warehouse if the head has the status `ordered`
--   p_beside    existing documents that stay as they are: the rep was shown them, and wants new ones beside them
--   p_save      `visit`, `lines`, `seen` and `gone` as `rn_visit_save` takes them, and `levels` and `joining` as `private.save_shelf` does. For a
--               finished call only `seen`, and the `lines` with lost sales. Null for paper that was held on the device
--   p_requests  special orders to request
create function private.raise_paper(p_visit uuid, p_docs jsonb, p_beside uuid[], p_save jsonb, p_requests jsonb)
returns jsonb language plpgsql as $$
declare
  answer jsonb := '{}';
  asked jsonb;
  doc record;
  raised jsonb := '[]';
  -- Documents that the save doesn't change: those that were signed without signal, because their signature is written only after this, and
  -- `p_beside`.
  fixed constant uuid[] := array(select (d -> 'head' ->> 'id')::uuid from jsonb_array_elements(p_docs) d where d -> 'ink' <> 'null')
    || coalesce(p_beside, '{}');
begin
  perform private.enter_store((coalesce(p_save -> 'visit', p_docs -> 0 -> 'head') ->> 'account_id')::uuid);
  p_visit := private.standing_call(p_visit);
  perform private.lock_call(p_visit);

  if p_save ? 'visit' then
    answer := private.save_call(p_save -> 'visit', p_save -> 'lines', (p_save ->> 'seen')::timestamptz,
      case jsonb_typeof(p_save -> 'gone') when 'array' then array(select jsonb_array_elements_text(p_save -> 'gone')::uuid) end);
  elsif p_save is not null then
    answer := private.lose_sales(p_visit, p_save);
  end if;
  if answer ->> 'newer' is not null then return answer; end if;

  answer := answer || private.save_shelf(p_save -> 'levels', p_save -> 'joining');
  if answer ? 'unshelved' then return answer || jsonb_build_object('followed', private.follow_call(p_visit, fixed)); end if;
  answer := answer || jsonb_build_object('requests', (
    select coalesce(jsonb_agg(jsonb_build_object('part_no', r.part_no, 'said', private.ask_for(r))), '[]')
    from jsonb_populate_recordset(null::rn_special_orders, p_requests) r));

  begin
    -- New documents get their numbers at the end of the request (`private.number_paper`).
    perform set_config('fieldhand.numbers', 'last', true);
    for asked in select d from jsonb_array_elements(p_docs) with ordinality a (d, nth) order by nth loop
      select * into doc from private.raise_document(p_visit, asked, coalesce(p_beside, '{}'));
      raised := raised || jsonb_build_object('id', doc.id, 'made', doc.made, 'sent', exists (
        select from rn_invoices where id = doc.id and ordered_at = (asked -> 'head' ->> 'ordered_at')::timestamptz));
    end loop;
  exception when others then
    if not private.is_refusal(sqlstate) then raise; end if;
    -- Only the new paper is taken back. The save stays, and the call's existing paper follows it.
    return answer || jsonb_build_object('refused', jsonb_build_object('kind', asked -> 'head' -> 'kind', 'why', sqlerrm),
      'followed', private.follow_call(p_visit, fixed));
  end;
  answer := answer || jsonb_build_object('followed', private.follow_call(p_visit, fixed));
  -- New paper may make the call's paper bill more than the call orders. If so, the people who made the documents that can't change any more are told.
  -- `made` is also true for a document that had landed before. If that is signed by now, these people were told when it landed.
  if exists (select from jsonb_to_recordset(raised) as r (id uuid, made boolean) join rn_invoices using (id) where made and signed_at is null) then
    perform private.tell_others(array(
      select (d ->> 'id')::uuid from jsonb_array_elements(answer -> 'followed' -> 'docs') d where d -> 'says' <> '[]'));
  end if;
  raised := (
    select coalesce(jsonb_agg(r || jsonb_build_object('changes', case when r -> 'made' = 'false' then (
      select f -> 'changes' from jsonb_array_elements(answer -> 'followed' -> 'docs') f where f -> 'id' = r -> 'id') end) order by nth), '[]')
    from jsonb_array_elements(raised) with ordinality a (r, nth));
  return answer || jsonb_build_object(
    'visit', (select to_jsonb(v) from rn_visits v where id = p_visit),
    'docs', raised,
    -- The document to show next: if any was made, the invoice before the others; otherwise the first that was asked for.
    'paper', rn_paper((
      select id from rows from (jsonb_to_recordset(raised) as (id uuid, made boolean)) with ordinality r (id, made, nth) join rn_invoices using (id)
      order by made desc, case when made then array_position('{product,credit,oem}', kind) end, nth limit 1)));
end $$;

-- Saves a call and makes all of its paper. `private.raise_paper` explains the parameters and the answer.
create function rn_paper_raise(p_visit uuid, p_docs jsonb default '[]', p_beside uuid[] default '{}', p_save jsonb default null,
  p_requests jsonb default '[]')
returns jsonb language plpgsql as $$
begin
  return private.number_paper(private.raise_paper(p_visit, p_docs, p_beside, p_save, p_requests));
end $$;

-- A signature

-- Pages neither delete money nor change it by themselves, but who signs anew states what was handed over.
create function private.restate(stands uuid, paid rn_payments) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  payment rn_payments;
begin
  select * into payment from rn_payments where id = stands;
  perform private.check(payment.account_id in (select * from private.worked_accounts()), 'That store is outside your reach.');
  perform private.check(private.is_admin() or not private.is_turned_in(payment), 'This week has been turned in, so its money can no longer change.');
  if paid.amount is not null then
    update rn_payments set method = paid.method, amount = paid.amount, reference = paid.reference, received_by = auth.uid() where id = payment.id;
    return;
  end if;
  delete from rn_payments where id = payment.id;
end $$;

-- Puts on record what was handed over for a document. Answers the amount that somebody else, or an earlier signature, has put there already. Once
-- the goods have changed hands it is corrected, as long as its week is open, and no longer taken back.
-- `anew`: this signature takes the place of one that was written a moment ago, or without signal.
create function private.take_payment(document rn_invoices, paid rn_payments, was_held boolean, anew boolean) returns numeric language plpgsql as $$
declare
  stands rn_payments;
begin
  select * into stands from rn_payments p
  where id = paid.id or invoice_id = document.id and case when was_held then moved_from is null else not private.is_booked(p) end
  order by id = paid.id desc, created_at limit 1;
  if stands.id is null then
    insert into rn_payments (id, distributor_id, account_id, territory_id, invoice_id, method, amount, reference, notes, received_on, week_ending,
                             received_by)
    select paid.id, document.distributor_id, document.account_id, coalesce(paid.territory_id, document.territory_id), document.id, paid.method,
           paid.amount, paid.reference, paid.notes, paid.received_on, paid.week_ending, coalesce(paid.received_by, auth.uid())
    where paid.amount is not null;
  elsif document.status = 'void' or document.signature is not null or document.signed_on_paper
    or stands.invoice_id is distinct from document.id or stands.moved_from is not null then
    -- It landed with its ink, and has perhaps moved on since.
    return null;
  elsif was_held and private.is_turned_in(stands) and not private.is_admin() then
    return null;
  elsif not was_held and stands.id <> paid.id
    or document.delivered_at is not null and not anew and (paid.amount is null or private.is_turned_in(stands) and not private.is_admin())
    or (stands.method, stands.amount, stands.reference) is not distinct from (paid.method, paid.amount, paid.reference) then
    return stands.amount;
  else
    perform private.restate(stands.id, paid);
  end if;
  return null;
end $$;

-- Locks a store's money until the transaction ends, so that people take turns who have its invoices signed, or say that its money was not kept.
create function private.await_money(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('money ' || store, 0)) $$;

-- Pays an invoice that was just signed with money that waits: payments on documents of the store that are void now. The oldest goes first, until the
-- invoice is paid. Each payment keeps its day, its week and its amount. `security definer`: drivers have invoices signed, too, but may not read
-- payments.
create function private.bring_money(document rn_invoices) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  waiting uuid;
begin
  if not exists (select from rn_waiting_money where account_id = document.account_id) then return; end if;
  perform private.await_money(document.account_id);
  for waiting in select id from rn_waiting_money where account_id = document.account_id order by created_at, id loop
    exit when (select coalesce(sum(amount), 0) from rn_payments where invoice_id = document.id)
      >= (select coalesce(sum(amount), 0) from rn_invoice_lines where invoice_id = document.id) + coalesce(document.tax_amount, 0);
    update rn_payments set invoice_id = document.id, moved_from = invoice_id where id = waiting;
  end loop;
end $$;

-- Takes payments off the check-in because their money was not kept: their documents are void now, and it was given back or never received. Payments
-- that don't wait any more (`rn_waiting_money`) are left out. If the week of a payment is turned in, that week stays as it is, and the open week gets
-- the same amount below 0. Answers the sum that has come off.
create function rn_money_back(p_ids uuid[]) returns numeric
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store uuid;
  payment rn_payments;
  today date;
  sum numeric := 0;
begin
  for store in select distinct account_id from rn_payments where id = any (p_ids) order by account_id loop
    perform private.work_store(store);
    perform private.await_money(store);
  end loop;
  for payment in select p.* from rn_payments p where id in (select id from rn_waiting_money where id = any (p_ids)) loop
    sum := sum + payment.amount;
    if private.is_turned_in(payment) then
      today := private.today(payment.distributor_id);
      insert into rn_payments (returns, distributor_id, account_id, territory_id, method, amount, reference, received_on, week_ending, received_by)
      select payment.id, payment.distributor_id, payment.account_id, (select territory_id from accounts where id = payment.account_id),
             payment.method, -payment.amount, concat_ws(' ', 'not kept:', document_no, payment.reference), today,
             private.open_week(private.pay_week(today, payment.distributor_id), payment.account_id), auth.uid()
      from rn_invoices where id = payment.invoice_id;
    else
      delete from rn_payments where id = payment.id;
    end if;
  end loop;
  return sum;
end $$;

-- Deletes a draft because another document of its call was voided (`p_void`): the goods of a call go out in one delivery, so its open documents are
-- deleted or voided together. Money that was taken for the draft moves to the void document, and waits there for the store's next invoice. Answers
-- the draft's id, or an empty list if the document is no draft any more, or was signed or cleared since it was shown (`p_signed_at`).
create function rn_draft_along(p_draft uuid, p_void uuid, p_signed_at timestamptz default null) returns uuid[] language plpgsql as $$
begin
  perform private.work_store(private.store_of(p_void));
  perform from rn_invoices where id = p_draft and status = 'draft' and signed_at is not distinct from p_signed_at for update;
  if not found then return '{}'; end if;
  update rn_payments set invoice_id = p_void where invoice_id = p_draft;
  delete from rn_invoices where id = p_draft;
  perform private.check(found, 'That store is outside your reach.');
  return array[p_draft];
end $$;

-- A person's name in small letters, for comparing names. Some names from workbooks have a card number or a birth date behind them, which is cut off.
create function private.bare_name(written text) returns text language sql immutable parallel safe as $$
  select lower(btrim(regexp_replace(regexp_replace(regexp_replace(written, '\d.*$', ''), '[\s,;:#/-]+$', ''), '\s+', ' ', 'g'))) $$;

-- Adds the person who has signed to the store's parts people. Logins that don't do a rep's work, such as drivers', add nobody. Answers '' if the
-- person was added, null if nobody had to be, and otherwise the sentence why it failed. `signature`: the id of the signature. The person gets the
-- same id, so that nobody is added twice if the request is sent again.
create function private.remember_signer(store uuid, signature uuid, signed_by text) returns text language plpgsql as $$
declare
  typed constant text := btrim(regexp_replace(signed_by, '\s+', ' ', 'g'));
begin
  if exists (select from rn_account_employees where id = signature) then return ''; end if;
  if not private.works() or private.bare_name(typed) = '' is not false
    or exists (select from rn_account_employees where account_id = store and private.bare_name(name) = private.bare_name(typed)) then
    return null;
  end if;
  insert into rn_account_employees (id, distributor_id, account_id, name, kind, sort, source)
  select coalesce(signature, gen_random_uuid()), distributor_id, store, typed, 'parts',
         (select coalesce(max(sort), -1) + 1 from rn_account_employees where account_id = store), 'signature'
  from accounts where id = store;
  return '';
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  return typed || ' was not added to this account''s parts people: ' || sqlerrm;
end $$;

-- Clears the signature of a delivery for a driver, who may not do that otherwise. This is only for a signature that was sent before and got no
-- answer: the customer has drawn or written it anew since. `ink`: the signature's id. A signature with another id stays.
create function private.redraw(document uuid, ink uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_invoices set signature = null, signed_on_paper = false
  where id = document and ink_id = ink and status = 'ordered' and private.makes_deliveries() and private.may('deliver');
end $$;

-- Writes what one document has of a signature. Answers the payment that stood there already. A refusal names its step and the document.
create function private.sign_document(asked jsonb, ink rn_invoices, paid rn_payments, handover rn_invoices, was_held boolean)
returns numeric language plpgsql as $$
declare
  doc rn_invoices;
  step text := 'po';
  inked boolean;
  makes_way boolean;
  overtaken boolean;
  recorded numeric;
begin
  select * into doc from rn_invoices where id = (asked ->> 'id')::uuid;
  -- One that has landed with this ink may have been corrected since: only what an earlier press has left there makes way.
  if asked ? 'customer_po' and doc.customer_po is distinct from asked ->> 'customer_po'
    and ((doc.ink_id = ink.ink_id) is not true or asked -> 'unheard' @> jsonb_build_array(doc.customer_po)) then
    update rn_invoices set customer_po = asked ->> 'customer_po' where id = doc.id;
  end if;

  step := 'ink';
  inked := doc.signature is not null or doc.signed_on_paper;
  -- What was signed last stands, in ink and in money. What has landed before may have been handed back since.
  overtaken := inked and was_held and (doc.signed_at > ink.signed_at or doc.ink_id = ink.ink_id);
  makes_way := inked and doc.status <> 'void' and case when was_held then doc.signed_at < ink.signed_at
    -- An answer was lost, and by now somebody has drawn, written or paid otherwise.
    else doc.ink_id = ink.ink_id and (
      (doc.signature, doc.signed_on_paper, doc.received_by, doc.paid_by)
        is distinct from (ink.signature, coalesce(ink.signed_on_paper, false), ink.received_by, ink.paid_by)
      or exists (select from rn_payments where id = paid.id and case when paid.amount is null then invoice_id = doc.id
          else (invoice_id, method, amount, reference) is distinct from (doc.id, paid.method, paid.amount, paid.reference) end)) end;
  if makes_way then
    perform private.redraw(doc.id, ink.ink_id);
    update rn_invoices set signature = null, signed_on_paper = false where id = doc.id returning * into doc;
    perform private.check(found, 'That store is outside your reach.');
    inked := false;
  end if;

  -- Before the ink, which fixes it.
  step := 'payment';
  if paid.id is not null and overtaken is not true then recorded := private.take_payment(doc, paid, was_held, makes_way is true); end if;

  step := 'ink';
  if ink.signed_at is not null and doc.status <> 'void' and (inked and (was_held or doc.ink_id = ink.ink_id)) is not true then
    update rn_invoices set signature = ink.signature, signed_on_paper = coalesce(ink.signed_on_paper, false), signed_at = ink.signed_at,
      received_by = ink.received_by, paid_by = ink.paid_by, ink_id = ink.ink_id
    where id = doc.id returning * into doc;
    perform private.check(found, 'That store is outside your reach.');
    inked := true;
    if doc.kind = 'product' then perform private.bring_money(doc); end if;
  end if;

  step := 'submit';
  if handover.delivered_at is not null and doc.status <> 'void' and (inked or not was_held) then
    if asked ? 'notes' and doc.notes is distinct from asked ->> 'notes' then
      update rn_invoices set notes = asked ->> 'notes' where id = doc.id;
    end if;
    -- By itself: the van's stock moves on exactly this.
    update rn_invoices set status = 'issued' where id = doc.id and status = 'draft';
    update rn_invoices set status = 'signed', delivered_at = handover.delivered_at, delivered_by = handover.delivered_by,
      doc_date = coalesce(handover.doc_date, doc_date), week_ending = coalesce(handover.week_ending, week_ending)
    where id = doc.id and status in ('issued', 'ordered');
    perform private.check(found or doc.status = 'signed', 'That store is outside your reach.');
  end if;
  return recorded;
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  raise exception using errcode = sqlstate, message = sqlerrm, detail = step, hint = asked ->> 'id';
end $$;

-- Signs documents, and writes all that goes along with the signature: purchase order numbers, payments, the signer's name and, if asked, the handover
-- of the goods. The page's `data/sign.ts` describes the answer. Nothing is written if the first document has changed since it was shown, or if the
-- van lacks more than is allowed or agreed to.
--   p_docs     the document that is open on the screen comes first. Each has its `id` and, unless it was signed without signal, the `mark` with which
--              it was shown. `customer_po` and `notes` are there only if they change. `unheard`: purchase order numbers that were sent for the
--              document before, and got no answer
--   p_ink      `ink_id`, `signature` or `signed_on_paper`, `signed_at`, `received_by`, `paid_by`. Null for the handover alone
--   p_payment  `id`, `method`, `amount`, `reference`, `received_on`, `week_ending`; without `amount`, the store has handed over nothing. It is for
--              the first document; in a list, each payment names its document in `invoice_id`. Null if the store wasn't asked for money
--   p_submit   `delivered_at`, `delivered_by`, `doc_date`, `week_ending`, and `short`: what the van lacks, if somebody has agreed to that. Null for
--              the signature alone
create function rn_sign(p_docs jsonb, p_ink jsonb default null, p_payment jsonb default null, p_submit jsonb default null)
returns jsonb language plpgsql as $$
declare
  ink rn_invoices := jsonb_populate_record(null::rn_invoices, p_ink);
  paid rn_payments;
  paid_by constant text := ink.paid_by;
  handover constant rn_invoices := jsonb_populate_record(null::rn_invoices, p_submit);
  was_held constant boolean := not p_docs -> 0 ? 'mark';
  first constant uuid := p_docs -> 0 ->> 'id';
  payments constant jsonb := case jsonb_typeof(p_payment)
    when 'array' then p_payment else jsonb_build_array(coalesce(nullif(p_payment, 'null'), '{}') || jsonb_build_object('invoice_id', first)) end;
  doc rn_invoices;
  asked jsonb;
  seen uuid[] := '{}';
  giving uuid[] := '{}';
  moved uuid[] := '{}';
  van jsonb;
  there numeric;
  recorded numeric;
  signer text;
begin
  perform private.enter_store(private.store_of(first));
  -- This is the first lock of `private.lock_call`: it waits while somebody saves the call or makes its paper.
  perform pg_advisory_xact_lock(hashtextextended((select visit_id from rn_invoices where id = first)::text, 0));

  -- Everybody locks documents in the order of their ids. Otherwise, two people could wait for each other.
  perform from rn_invoices where id = any (array(select (d ->> 'id')::uuid from jsonb_array_elements(p_docs) d)) order by id for no key update;
  -- A document is only signed if it is still as it was shown, or if it has this very signature already, because an answer was lost.
  for asked in select d from jsonb_array_elements(p_docs) with ordinality a (d, nth) order by nth loop
    select * into doc from rn_invoices where id = (asked ->> 'id')::uuid;
    -- Somebody else may have signed in on the device while its held paper was being sent. The refusal keeps the signature on the device.
    perform private.check(doc.id is not null or not was_held, 'That store is outside your reach.');
    if doc.id is not null and (was_held or doc.status <> 'void' and (private.mark(doc) = asked ->> 'mark' or case when p_ink is null
        then doc.status = 'signed' and (doc.delivered_at, doc.delivered_by) = (handover.delivered_at, handover.delivered_by)
        else doc.ink_id = ink.ink_id end)) then
      seen := seen || doc.id;
      -- The van isn't checked again for a document that is signed already, and isn't handed over now.
      if p_submit is not null or doc.signature is null and not doc.signed_on_paper then giving := giving || doc.id; end if;
    elsif asked ->> 'id' = first::text then
      return jsonb_build_object('moved', array[first], 'paper', rn_paper(first));
    else
      moved := moved || (asked ->> 'id')::uuid;
    end if;
  end loop;

  -- If the paper was signed without signal, its goods have left the van already, so there is nothing to check.
  if not was_held then
    if p_submit is not null then perform private.lock_van(private.giving_van(i)) from rn_invoices i where id = first; end if;
    -- The signature is given now, whatever the device's clock says: stock counts of the van are compared with this moment, to tell which came first.
    if ink.signed_at is not null then ink.signed_at := clock_timestamp(); end if;
    van := private.check_van(giving);
    if (van ->> 'stops')::boolean or p_submit is not null and van -> 'short' not in ('[]', coalesce(p_submit -> 'short', '[]')) then
      return van || jsonb_build_object('moved', moved);
    end if;
  end if;

  for asked in select d from jsonb_array_elements(p_docs) with ordinality a (d, nth) where (d ->> 'id')::uuid = any (seen) order by nth loop
    select * into paid from jsonb_populate_recordset(null::rn_payments, payments) where invoice_id = (asked ->> 'id')::uuid;
    ink.paid_by := case when found then paid_by end;
    there := private.sign_document(asked, ink, paid, handover, was_held);
    recorded := coalesce(recorded, there);
  end loop;
  if p_ink is not null then
    signer := private.remember_signer((select account_id from rn_invoices where id = first), ink.ink_id, ink.received_by);
  end if;
  return jsonb_build_object('moved', moved, 'recorded', recorded, 'signer', signer, 'paper', rn_paper(first));
end $$;

-- A store may have signed for paper that had landed unheard and was voided since, by nobody who knew. It lands beside that, under the same new ids
-- however often it is sent.
create function private.beside_void(asked jsonb) returns jsonb language plpgsql stable as $$
declare
  paper uuid := (asked -> 'head' ->> 'id')::uuid;
begin
  while asked -> 'ink' <> 'null'
    and exists (select from rn_invoices where id = paper and status = 'void' and signature is null and not signed_on_paper)
  loop
    paper := md5(paper::text);
    asked := jsonb_set(asked, '{head, id}', to_jsonb(paper)) || jsonb_build_object('lines', (
      select coalesce(jsonb_agg(l || jsonb_build_object('id', md5(l ->> 'id')::uuid, 'invoice_id', paper) order by nth), '[]')
      from jsonb_array_elements(asked -> 'lines') with ordinality a (l, nth)));
  end loop;
  return asked;
end $$;

-- Paper that was made and perhaps signed without signal: all of it raised, then each document's ink, money and handover, before anybody else can
-- change what the store has signed for. `p_docs` as `rn_paper_raise` takes them, with `payment` and `submit`. A refused signature leaves the paper
-- and tells its step; the device keeps the ink. Ink that has landed unheard and was cleared since does not come back: `cleared` names its documents.
-- `waiting` is the money that the store's next invoice is paid with. `p_seal` is that of the van which has given the goods.
create function rn_paper_land(p_visit uuid, p_docs jsonb, p_seal text default null) returns jsonb language plpgsql as $$
declare
  cleared constant uuid[] := array(
    select (d -> 'head' ->> 'id')::uuid from jsonb_array_elements(p_docs) d where private.was_cleared((d -> 'head' ->> 'id')::uuid, d -> 'ink'));
  answer jsonb;
  asked jsonb;
  id uuid;
  step text;
begin
  p_docs := (
    select jsonb_agg(case when (d -> 'head' ->> 'id')::uuid = any (cleared) then d || '{"ink": null, "payment": null, "submit": null}'
      else private.beside_void(d) end order by nth)
    from jsonb_array_elements(p_docs) with ordinality a (d, nth));
  perform set_config('fieldhand.van', private.van_named(p_seal)::text, true);
  answer := private.raise_paper(p_visit, p_docs, '{}', null, '[]') || jsonb_build_object('cleared', cleared);
  if answer ? 'refused' then return answer; end if;
  for asked, id in
    select d, (answer -> 'docs' -> (nth - 1)::int ->> 'id')::uuid from jsonb_array_elements(p_docs) with ordinality a (d, nth) order by nth
  loop
    continue when jsonb_build_array(asked -> 'ink', asked -> 'payment', asked -> 'submit') <@ '[null]';
    begin
      perform rn_sign(jsonb_build_array(jsonb_build_object('id', id)), nullif(asked -> 'ink', 'null'), nullif(asked -> 'payment', 'null'),
        nullif(asked -> 'submit', 'null'));
    exception when others then
      if not private.is_refusal(sqlstate) then raise; end if;
      get stacked diagnostics step = pg_exception_detail;
      answer := answer || jsonb_build_object('refused', jsonb_build_object('kind', asked -> 'head' -> 'kind', 'step', step, 'why', sqlerrm));
      exit;
    end;
  end loop;
  answer := answer || jsonb_build_object('waiting', (
    select coalesce(jsonb_agg(w order by w.created_at, w.id), '[]') from rn_waiting_money w where account_id = private.this_store()));
  return private.number_paper(answer);
end $$;
