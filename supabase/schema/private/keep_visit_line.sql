-- Trigger for lines of calls: fills in the store and, on open calls, a missing product, and decides in which week a lost sale counts.
create or replace function private.keep_visit_line() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  call rn_visits;
begin
  select * into call from rn_visits where id = new.visit_id;
  new.account_id := call.account_id;
  -- The page may have read the catalogue before this product was added.
  if new.product_id is null and call.status = 'open' then
    new.product_id := (select id from private.product_of(new.part_no, new.distributor_id));
  end if;
  -- A lost sale counts in its call's week or, if that was turned in before the sale was noted, in the open one. It stays there when it is corrected,
  -- or when its line comes onto another call.
  new.lost_week := case
    when new.lost_qty is null then null
    when old.lost_qty is null then nullif(private.open_week(call.week_ending, new.account_id), call.week_ending)
    when old.visit_id = new.visit_id then old.lost_week
    else nullif(coalesce(old.lost_week, (select week_ending from rn_visits where id = old.visit_id)), call.week_ending) end;
  -- If the order was changed, what was delivered of the former one doesn't count any more.
  if tg_op = 'UPDATE' and new.ordered is distinct from old.ordered and new.delivered is not distinct from old.delivered then
    new.delivered := null;
  end if;
  return new;
end $$;
