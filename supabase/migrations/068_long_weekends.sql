-- Deliveries that became void in the last five days, before anybody had handed them over. A driver may still have their boxes on the truck, also
-- after a long weekend. Drivers who have handed over another delivery on a later day have unloaded since, and no longer get them. For people who hand
-- nothing over, anybody's handover counts. It came at least twelve hours after the delivery became void, and is at least twelve hours ago.
create or replace function rn_deliveries_gone() returns jsonb language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'id', i.id, 'doc_date', i.doc_date, 'ship_to_name', i.ship_to_name, 'territory_id', i.territory_id, 'is_pulled', i.pulled_at is not null,
    'is_carried', coalesce(v.carried_by_rep, false)) order by i.doc_date desc, i.document_no), '[]')
  from rn_invoices i left join rn_visits v on v.id = i.visit_id
  where i.distributor_id = private.my_distributor() and i.status = 'void' and i.ordered_at is not null and i.delivered_at is null
    and i.voided_at > greatest(now() - interval '5 days', (
      select coalesce(max(delivered_at) filter (where delivered_by = auth.uid()), max(delivered_at)) - interval '12 hours' from rn_invoices
      where distributor_id = private.my_distributor() and week_ending > current_date - 14 and ordered_at is not null
        and delivered_at < now() - interval '12 hours'))
    and (private.may('deliver') or private.may('pull_orders'))
    and (private.reach() is distinct from 'stores' or i.account_id in (select * from private.worked_accounts())) $$;
