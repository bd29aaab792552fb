-- All that a document's page shows, and what is needed to sign it there. Null if the document is out of the caller's reach.
-- `doc` has the name of the person who handed the goods over (`delivered_by_name`), like `rn_delivery_queue`.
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
