create or replace function private.account_request_approval() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(new.account_id = new.id and exists (select from accounts where id = new.id and distributor_id = new.distributor_id),
    'An approval of a new account has to name the account that was created.');
  return new;
end $$;
