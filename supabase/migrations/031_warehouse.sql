-- What leaves the building and comes back to it, and what is bought for the weeks ahead.
set local check_function_bodies = off;

-- Writes what the series of a territory's stores lack up to twelve weeks ahead, as its calendar does whenever that is opened: others read the plan,
-- too, and whoever buys for the territory works no store of it. Answers how many calls that were. A device's clock may be years off.
create or replace function rn_plan_ahead(p_territory uuid, p_today date) returns integer
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  today constant date := case when abs(p_today - current_date) > 1 then current_date else p_today end;
  buys constant boolean := private.may('build_stock_order')
    and exists (select from territories where id = p_territory and distributor_id = private.my_distributor());
  written integer;
begin
  perform private.hold();
  insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on, rule_date, created_by)
  select a.distributor_id, a.territory_id, a.id, due, due, auth.uid()
  from accounts a
  join rn_account_settings s on s.account_id = a.id and s.call_frequency_weeks > 0 and s.call_dow is not null
  cross join lateral (
    select s.call_anchor + n * 7 * s.call_frequency_weeks as due
    from generate_series(greatest(0, ceil((today - s.call_anchor) / (7.0 * s.call_frequency_weeks)))::integer,
      floor((today + 84 - s.call_anchor) / (7.0 * s.call_frequency_weeks))::integer) n) d
  where a.territory_id = p_territory and a.archived_at is null
    and (buys or p_territory = any ((select private.worked_territories())::uuid[]) and a.id in (select * from private.worked_accounts()))
    and not exists (select from rn_planned_calls where account_id = a.id and due in (planned_on, rule_date))
  -- Of two who write it at once the second waits for the first, and never both. A store that is just being moved takes along what stands by then.
  order by a.id, due
  for share of a
  on conflict (account_id, planned_on) do nothing;
  get diagnostics written = row_count;
  return written;
end $$;

-- Of what a delivery was picked short by after its pull, so much was in the box and comes back. The rest never left.
alter table rn_invoice_lines add qty_back numeric(12,3);

create or replace function private.guard_invoice_line() returns trigger language plpgsql as $$
declare
  -- By the paper that it stands on, not by the one that an update would put it on.
  state constant text := private.state_of_lines(coalesce(old.invoice_id, new.invoice_id));
  asked constant numeric := coalesce(old.qty_asked, old.qty);
  -- The line without what was changed of its remarks, then of its count: whatever else differs is other goods.
  rest rn_invoice_lines := new;
  remarks boolean := true;
  goods boolean := true;
  counts boolean := true;
begin
  -- As with documents: the key's refusal tells a page that its first try landed.
  if tg_op = 'INSERT' and exists (select from rn_invoice_lines where id = new.id) then return new; end if;
  if tg_op = 'UPDATE' then
    new.invoice_id := old.invoice_id; new.account_id := old.account_id; new.distributor_id := old.distributor_id;
    rest := new;
    rest.net_amount := old.net_amount; rest.incentive_amount := old.incentive_amount; rest.amount := old.amount;
    remarks := (new.note, new.serials) is distinct from (old.note, old.serials);
    rest.note := old.note; rest.serials := old.serials;
    counts := rest is distinct from old;
    rest.qty := old.qty; rest.qty_asked := old.qty_asked; rest.short_note := old.short_note; rest.qty_back := old.qty_back;
    goods := rest is distinct from old;
  end if;

  perform private.check(state is distinct from 'closed' or not (counts or remarks),
    'This document is signed, confirmed or void, so its lines can no longer change.');
  perform private.check(state is distinct from 'issued' or not counts,
    'This document has been issued and its stock has moved. Void it and raise it again to change a line.');
  if counts and state = 'pulled' then
    perform private.check(private.may('pull_orders') and not goods, 'The warehouse has pulled this delivery, so its lines can no longer change.');
  end if;
  if tg_op = 'UPDATE' and not private.works() then
    perform private.check(private.may('pull_orders') and not (goods or remarks), 'Your login may not change this on a delivery.');
  end if;
  if tg_op = 'UPDATE' and counts and (state = 'pulled' or not private.works()) then
    perform private.check(new.qty between 0 and asked and (new.qty_asked is not distinct from old.qty_asked or new.qty_asked = asked),
      'A short pick only goes down.');
  end if;
  return coalesce(new, old);
end $$;

-- Ordered anew, a line goes out whole.
create function private.keep_back() returns trigger language plpgsql as $$
begin
  new.qty_back := nullif(greatest(0, least(new.qty_back, coalesce(new.qty_asked, new.qty) - new.qty)), 0);
  return new;
end $$;
create trigger rn_invoice_lines_20_back before insert or update on rn_invoice_lines for each row
  when (new.qty_back is not null) execute function private.keep_back();

-- A delivery that isn't made puts back what was pulled for it, and one that a store has taken some of the rest. The ledger has that there still, unless
-- somebody has counted without it meanwhile.
create or replace function private.bring_delivery_back() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by)
  select old.distributor_id, w.id, l.product_id, l.part_no, g.qty, 'return', 'Back from a delivery that was not made', auth.uid()
  from rn_stock_locations w cross join lateral private.given_by(old.id) l
  cross join lateral (select case new.status when 'signed' then l.back else l.qty + l.back end as qty) g
  where w.distributor_id = old.distributor_id and w.kind = 'warehouse' and w.active
    and g.qty > 0 and private.count_after(old.pulled_at, w.id, l.product_id, l.part_no, old.distributor_id) is not null;
  -- Pulled anew it is another box.
  if new.pulled_at is null then update rn_invoice_lines set qty_back = null where invoice_id = old.id and qty_back is not null; end if;
  return null;
end $$;
drop trigger rn_invoices_41_back on rn_invoices;
create trigger rn_invoices_41_back after update on rn_invoices for each row
  when (old.status = 'ordered' and old.delivered_at is null and old.pulled_at is not null and (new.pulled_at is null or new.status in ('void', 'signed')))
  execute function private.bring_delivery_back();

call private.guard_figures('rn_invoice_lines');
