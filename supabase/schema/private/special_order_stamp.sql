-- Trigger for special orders: notes whether a new one is only a test, and who has marked one as arrived (`fulfilled_by`), and when.
create or replace function private.special_order_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if tg_op = 'INSERT' then
    perform private.check(not exists (select from rn_visits where id = new.visit_id and account_id <> new.account_id),
      'That visit was at another store.');
    new.is_test := exists (select from rn_distributor_settings where distributor_id = new.distributor_id and proving_mode);
  elsif new.fulfilled_at is distinct from old.fulfilled_at and auth.uid() is not null then
    new.fulfilled_at := now();
    new.fulfilled_by := auth.uid();
  end if;
  -- Without a warehouse in the books, a special order arrives on the rep's van.
  if new.fulfilled_at is distinct from old.fulfilled_at and new.van_id is null
    and not exists (select from rn_stock_locations where distributor_id = new.distributor_id and kind = 'warehouse' and active) then
    new.van_id := private.van_of(new.account_id);
  end if;
  return new;
end $$;
