-- Whom an agreement or a receipt is with, as columns of its row. This is the store with its own address, even if somebody else pays its bills: the
-- machines are there.
create or replace function private.party(store uuid) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'distributor_id', a.distributor_id, 'account_id', a.id, 'customer_no', nullif(btrim(s.account_no), ''), 'bill_to_name', a.name,
    'bill_to_address', nullif(btrim(s.address), ''), 'bill_to_city', nullif(btrim(s.city), ''),
    'bill_to_state', nullif(upper(btrim(s.state)), ''), 'bill_to_postal_code', nullif(btrim(s.postal_code), ''))
  from accounts a left join rn_account_settings s on s.account_id = a.id where a.id = store $$;
