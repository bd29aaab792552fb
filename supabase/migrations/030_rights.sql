-- Logins read and write what is theirs, and nothing beyond that.

-- Drivers see no prices if the distributor's settings say so

-- The document that an act is about; null if there is none. The row rule `prices` of `rn_invoices` lets the act read it even for drivers who may not
-- see prices: what the act answers leaves these out. `private.store_of` notes the document, because each act on one asks for its store first.
create function private.this_paper() returns uuid language sql stable parallel safe as $$
  select nullif(current_setting('fieldhand.paper', true), '')::uuid $$;

-- The store of a document. Also notes the document as the one that the act is about (`private.this_paper`).
create or replace function private.store_of(document uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform set_config('fieldhand.paper', document::text, true);
  return (select account_id from rn_invoices where id = document);
end $$;

-- Drivers who may not see prices don't find documents with tax. Hiding only the column `tax_amount` wouldn't do: a page that asks for whole rows
-- would be refused.
create policy prices on rn_invoices as restrictive for select
  using ((select private.sees_prices()) or coalesce(tax_amount, 0) = 0 or id = (select private.this_paper()));
create policy prices on rn_history_months as restrictive for select using ((select private.sees_prices()));
create policy prices on rn_history_products as restrictive for select using ((select private.sees_prices()));
create policy prices on rn_history_visits as restrictive for select using ((select private.sees_prices()));
create policy prices on rn_history_price_adjust as restrictive for select using ((select private.sees_prices()));

-- All that a document's page shows, and what is needed to sign it there. Null if the document is out of the caller's reach.
create or replace function rn_paper(p_id uuid) returns jsonb language plpgsql stable as $$
begin
  perform private.look_into(private.store_of(p_id));
  return (
    select jsonb_build_object(
      'doc', to_jsonb(i) || case when private.sees_prices() then '{}' else '{"tax_amount": null}' end::jsonb,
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

drop view rn_delivery_queue, rn_delivery_queue_lines, private.deliveries;
-- The documents that were sent to the warehouse, with what it and the drivers may read of them. Void ones are left out, and signed ones after a year.
-- `rn_delivery_queue` and `rn_delivery_queue_lines` are made from this view.
-- Each column is named, in place of `*`, so that a new one can be added as the last one, with `create or replace view`.
create view private.deliveries with (security_barrier = true) as
select id, distributor_id, kind, status, doc_date, document_no, customer_no, customer_po, territory_id, ordered_at, pulled_at, pulled_by, pulled_lines,
       warehouse_confirmed_at, delivered_by, bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code,
       ship_to_name, ship_to_address, ship_to_city, ship_to_state, ship_to_postal_code, ship_to_ref, received_by, delivered_at, signed_at, sent_at,
       printed_at, signature, signed_on_paper, tax_amount, rides_on, salesperson, (select private.sees_prices()) as may_see_prices
from rn_invoices
where distributor_id = (select private.my_distributor()) and ordered_at is not null
  and (status = 'ordered' or status = 'signed' and doc_date > current_date - 365)
  and (select private.is_admin() or private.may('deliver') or private.may('pull_orders') or private.may('pull_bulk') or private.may('verify'))
  and ((select private.reach() is distinct from 'stores') or account_id in (select * from private.worked_accounts()));

-- The documents that were sent to the warehouse, as it and the drivers see them: open ones, and signed ones of the last year.
-- Add a new column as the last one, with `create or replace view`: if this view is dropped and made again, everybody who is signed in can write to
-- it.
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
       i.may_see_prices, i.rides_on, i.salesperson, i.signature, (select private.mark(d) from rn_invoices d where d.id = i.id) as mark, i.pulled_lines
from private.deliveries i;

create view rn_delivery_queue_lines as
select l.invoice_id, l.id, l.sort, l.part_no, l.description, l.qty, l.qty_asked, l.short_note, l.unit,
       case when i.may_see_prices then l.unit_price end as unit_price,
       case when i.may_see_prices then l.unit_incentive end as unit_incentive,
       case when i.may_see_prices then l.amount end as amount, l.serials, l.note
from private.deliveries i
join rn_invoice_lines l on l.invoice_id = i.id;

-- Writes through these views escape the row rules of the tables below them, though not the guards in the tables' triggers. So people may only write
-- the columns that the page of a delivery needs.
revoke insert, update, delete on rn_delivery_queue, rn_delivery_queue_lines from authenticated;
grant update (customer_po, printed_at, pulled_by, pulled_lines) on rn_delivery_queue to authenticated;

-- The version of the history (the sales of earlier years) as far as the caller may read it; null if the distributor has none. A device reads the
-- history again if this differs from the version of its copy. The caller's rights are part of it: once a login has lost a territory, or may not see
-- prices any more, its older copy is not used.
create or replace function rn_history_version() returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select l.version || '.' || md5(concat_ws('|', private.my_role(), rn_can('report_all_territories'),
    (select string_agg(t::text, ',' order by t) from unnest(private.my_territories()) t),
    (select string_agg(a::text, ',' order by a) from private.my_accounts() a),
    (select string_agg(s.account_id || s.segment, ',' order by s.account_id) from private.segments() s),
    case when not private.sees_prices() then 'no prices' end))
  from rn_history_loads l where l.distributor_id = private.my_distributor() $$;

-- A van's seal

drop view rn_van_seals;
drop function private.van_seal, private.van_named;
-- A van's seal: it says that the login `holder` had the van of this `territory` on this `day`. Only the database can make one. Paper that is made
-- without signal brings it along, and its goods come off that van, whoever sends the paper.
-- `holder` is null for seals of version 1.0.0.
create function private.van_seal(territory uuid, day text, holder text) returns text language sql stable as $$
  select concat_ws(' ', territory, day, holder, private.sealed(concat_ws(' ', 'van', territory, day, holder))) $$;

-- Today's seal of each van whose territory the caller works (`private.van_seal`). A device keeps it for paper that it makes without signal: the seal
-- says from which van the goods came.
create view rn_van_seals with (security_invoker = true) as
select id as territory_id, private.van_seal(id, private.today(distributor_id)::text, auth.uid()::text) as seal
from territories where id = any ((select private.worked_territories())::uuid[]);

-- The territory whose van a seal names; null if the seal doesn't count. It counts for 60 days: so long may paper wait on a device.
-- `made`: when the paper was signed. If that was after the seal's own day, the seal only counts while its holder is still on that territory.
create function private.van_named(seal text, made timestamptz) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  day constant text := split_part(seal, ' ', 2);
  holder constant text := case when split_part(seal, ' ', 4) <> '' then split_part(seal, ' ', 3) end;
begin
  return (
    select t.id from territories t left join rn_distributor_settings s on s.distributor_id = t.distributor_id
    where t.id::text = split_part(seal, ' ', 1) and t.distributor_id = private.my_distributor()
      and seal = private.van_seal(t.id, day, holder) and day >= (private.today(t.distributor_id) - 60)::text
      and ((made at time zone coalesce(s.timezone, 'America/Denver'))::date::text <= day
        or exists (select from profiles where id::text = holder and territory_id = t.id and retired_at is null)));
end $$;

-- Logins

-- Whoever gave a login its password, or its address, could sign in as it: they hand it no stores that they don't work themselves.
create function private.could_read_through(person uuid, through uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (select from auth.users where id = person and raw_app_meta_data ->> 'issued_by' = auth.uid()::text)
    and exists (select from accounts where group_id = through and id not in (select * from private.worked_accounts()));
end $$;
create policy strangers on role_assignments as restrictive for insert with check (private.check(
  scope_kind <> 'group' or not private.could_read_through(person_id, scope_id),
  'This login would reach stores that yours does not, and you know its password. Somebody who works them all has to hand them over.'));

-- What a page may write

-- Calls and payouts keep the territory that their store was on, even when that territory has been deleted. So there is no foreign key that would
-- refuse a territory of another distributor. If a page writes one, this puts the store's territory in its place.
create function private.keep_to_own_territories() returns trigger language plpgsql as $$
begin
  if new.territory_id is distinct from old.territory_id and not exists (select from territories where id = new.territory_id) then
    new.territory_id := (select territory_id from accounts where id = new.account_id);
  end if;
  return new;
end $$;
create trigger rn_visits_12_territory before insert or update of territory_id on rn_visits
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();
create trigger rn_spiff_runs_12_territory before insert or update of territory_id on rn_spiff_runs
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();
create trigger rn_spiff_lines_12_territory before insert or update of territory_id on rn_spiff_lines
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();

alter table rn_account_spiff_columns add constraint rate check (rate >= 0 or private.refuse_figure('rate', rate::text)) not valid;
