-- Trigger for a store's labor rate, markup and price list: notes in `rn_line_prices` how the lines of its shelf are priced from today on.
create or replace function private.store_priced() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.lock_prices(new.account_id);
  perform private.keep_line_prices(array(select id from rn_account_products where account_id = new.account_id));
  return null;
end $$;
