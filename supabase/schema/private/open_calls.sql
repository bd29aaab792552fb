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
