-- From this version on, a special order that somebody marks filled on the page is sent on its way at once (`private.send_filled`). This migration does
-- so for those that were marked before, and whose store is served by a driver: each of these stores gets one call that orders them all. The others
-- need no help: the next load ticket of their van takes them along (`private.load_what_waits`).
do $$
declare
  store record;
begin
  for store in
    with waiting as materialized (
      select o.id, o.account_id, o.requested_at, private.part_of(o.product_id, o.part_no, o.distributor_id) as part
      from rn_special_orders o
      join accounts a on a.id = o.account_id
      join rn_account_settings s on s.account_id = a.id
      where o.status = 'fulfilled' and o.refused_at is null and o.invoiced_at is null and o.van_id is null and o.loaded_at is null
        and a.archived_at is null and s.internal_kind is null and private.is_driven_to(a.id)
        -- Special orders that the warehouse's shelf or a stock order has filled were sent at that moment: when they were approved, or when the stock
        -- order was placed or received. If their call is gone, somebody has discarded it.
        and o.fulfilled_at is distinct from o.approved_at and not exists (
          select from rn_stock_docs d
          where d.distributor_id = o.distributor_id and d.kind = 'order' and o.fulfilled_at in (d.created_at, d.posted_at))
    )
    select jsonb_agg(jsonb_build_object('id', id)) as goods
    from waiting w
    -- If a document has brought the store more of the part than the special orders that it bills, the goods may have been among that. Then a call
    -- could bill them twice.
    where not exists (
      select from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
      where i.account_id = w.account_id and i.status <> 'void' and i.kind <> 'credit' and greatest(i.created_at, i.delivered_at) > w.requested_at
        and l.qty > 0 and private.part_of(l.product_id, l.part_no, l.distributor_id) = w.part
      group by i.id
      having sum(l.qty) > (
        select coalesce(sum(o.qty), 0) from rn_special_orders o
        where o.invoice_id = i.id and private.part_of(o.product_id, o.part_no, o.distributor_id) = w.part))
    group by account_id
  loop
    begin
      perform private.open_calls(store.goods);
    exception when others then
      -- A figure or a text of an old special order may be beyond today's limits. Its store gets no call then, but the upgrade goes on.
      if not private.is_refusal(sqlstate) then raise; end if;
    end;
  end loop;
end $$;
