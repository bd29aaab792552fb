-- Whether each store is a `dealership` or `independent`, by the name of its account type. Stores without a type are missing here: for them, reports
-- take what the history of earlier years says, or guess.
create or replace function private.segments() returns table (account_id uuid, segment text)
language sql stable security definer set search_path = public, pg_temp as $$
  select s.account_id, case when t.name ~* 'independent' then 'independent' else 'dealership' end
  from rn_account_settings s join rn_account_types t on t.id = s.account_type_id
  where s.distributor_id = private.my_distributor() $$;
