-- Who has handed over a delivery, and which deliveries became void before anybody did.

-- As before; and `doc` has the name of the person who handed the goods over (`delivered_by_name`), like `rn_delivery_queue`.
create or replace function rn_paper(p_id uuid) returns jsonb language plpgsql stable as $$
begin
  perform private.look_into(private.store_of(p_id));
  return (
    select jsonb_build_object(
      'doc', to_jsonb(i) || jsonb_build_object('delivered_by_name', rn_person_name(i.delivered_by))
        || case when private.sees_prices() then '{}' else '{"tax_amount": null}' end::jsonb,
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

-- Deliveries that became void in the last twelve hours, before anybody had handed them over. A driver may still have their boxes on the truck.
create function rn_deliveries_gone() returns jsonb language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'id', i.id, 'doc_date', i.doc_date, 'ship_to_name', i.ship_to_name, 'territory_id', i.territory_id, 'is_pulled', i.pulled_at is not null,
    'is_carried', coalesce(v.carried_by_rep, false)) order by i.doc_date desc, i.document_no), '[]')
  from rn_invoices i left join rn_visits v on v.id = i.visit_id
  where i.distributor_id = private.my_distributor() and i.status = 'void' and i.ordered_at is not null and i.delivered_at is null
    and i.voided_at > now() - interval '12 hours' and (private.may('deliver') or private.may('pull_orders'))
    and (private.reach() is distinct from 'stores' or i.account_id in (select * from private.worked_accounts())) $$;
