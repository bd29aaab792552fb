-- What a store pays for a token: its own value wins over the distributor's.
create or replace function private.token_value(distributor uuid, store uuid, token text) returns numeric language plpgsql stable as $$
begin
  return (
    select unit_value from rn_spiff_rates
    where distributor_id = distributor and (account_id = store or account_id is null) and kind = 'token' and colour = token
    order by account_id limit 1);
end $$;
