-- How a store pays by its settings, whoever is signed in: drivers have paper signed, and can't read the settings. `rnPayMethodOf` says the same on the
-- pages.
create or replace function private.pay_method_of(store uuid) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce((
    select case when pay_method <> 'net30' then pay_method
      else case upper(trim(terms)) when 'COD' then 'check' when 'CHECK' then 'check' when 'CASH' then 'cash' when 'CREDIT CARD' then 'card' end end
    from rn_account_settings where account_id = store), 'net30') $$;
