-- Special orders that count when the warehouse buys: those that wait for approval, those that are still to be bought, and those whose goods are set
-- aside in the warehouse, where nobody else may have them.
-- If a rep has taken over a store's delivery from the driver, set-aside parts that vans carry anyway are left out: what the rep's van needs includes
-- them already.
create or replace function rn_stock_order_specials() returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  return (
    select coalesce(jsonb_agg(jsonb_build_object(
      'id', id, 'product_id', product_id, 'part_no', part_no, 'description', description, 'qty', qty, 'status', status,
      'account_name', account_name, 'needed_by', needed_by) order by requested_at, id), '[]')
    from rn_special_orders o
    where distributor_id = private.my_distributor()
      and (status = 'requested' or status = 'approved' and stock_order_id is null
        or private.is_set_aside(o) and not (private.is_carried(account_id) and exists (
          select from rn_products where id::text = private.part_of(o.product_id, o.part_no, o.distributor_id) and special_order is not true))));
end $$;
