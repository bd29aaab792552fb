-- Deliveries that became void in the last day, before anybody had handed them over; on Mondays, also those of the weekend and of Friday. A driver may
-- still have their boxes on the truck.
create or replace function rn_deliveries_gone() returns jsonb language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'id', i.id, 'doc_date', i.doc_date, 'ship_to_name', i.ship_to_name, 'territory_id', i.territory_id, 'is_pulled', i.pulled_at is not null,
    'is_carried', coalesce(v.carried_by_rep, false)) order by i.doc_date desc, i.document_no), '[]')
  from rn_invoices i left join rn_visits v on v.id = i.visit_id
  where i.distributor_id = private.my_distributor() and i.status = 'void' and i.ordered_at is not null and i.delivered_at is null
    and i.voided_at > now() - case when extract(dow from now()) in (0, 1) then interval '3 days' else interval '1 day' end
    and (private.may('deliver') or private.may('pull_orders'))
    and (private.reach() is distinct from 'stores' or i.account_id in (select * from private.worked_accounts())) $$;
