-- Gives a new login to its store when the request for it is approved. The login was made just before, and opens nothing until it gets its profile
-- here: somebody else may have declined the request meanwhile. An approval may also name a login that the store has already.
create or replace function private.login_request_approval() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into profiles (id, email, name, role, distributor_id, territory_id, dealer_id)
  select u.id, new.email, new.name, new.role, new.distributor_id, a.territory_id, a.id
  from auth.users u, accounts a
  where u.id = new.login_user_id and lower(u.email) = lower(new.email) and a.id = new.account_id
  on conflict (id) do nothing;
  perform private.check(
    exists (select from profiles where id = new.login_user_id and distributor_id = new.distributor_id and dealer_id = new.account_id),
    'An approval of a store login has to name the login that was created.');
  return new;
end $$;
