-- How many parts each store's shelf has, because the Visits list shows only this number and doesn't read the shelves themselves. `prices`: changes
-- when today's prices of these parts do. Devices then copy the store's prices again, for calls without signal.
create or replace view rn_shelf_sizes with (security_invoker = true) as
select account_id, count(*)::integer as lines, sum(hashtext(row(part_no, container_cost, incentive_per_container)::text)) as prices
from rn_account_pricing group by account_id;

-- As before. But if that number means another product, the earlier prices stay with the old one, because the store has sold it at these.
create or replace function private.shelf_priced() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.lock_prices(account_id) from (select distinct account_id from written order by 1) w;
  if tg_op = 'UPDATE' then
    -- The update runs only if a part was renamed. Postgres keeps the plan that it made for a few lines: with that plan, the update would compare each
    -- line of a whole shelf with every other.
    if exists (select id, part_no from written except select id, part_no from was) then
      update rn_line_prices p set part_no = n.part_no
      from was w join rn_account_products n on n.id = w.id and n.part_no <> w.part_no
      where p.account_id = n.account_id and p.part_no = w.part_no and (n.product_id <> w.product_id) is not true
        and not exists (select from rn_line_prices t
                        where t.account_id = n.account_id and t.part_no = n.part_no and t.effective_from = p.effective_from);
    end if;
  end if;
  perform private.keep_line_prices(array(select id from written));
  return null;
end $$;
