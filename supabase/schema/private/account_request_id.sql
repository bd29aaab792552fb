-- The store takes the request's id, so nobody asks for one under the id of a store that is on file. A request that is sent once more is left to
-- its own key.
create or replace function private.account_request_id() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from accounts where id = new.id) or exists (select from rn_account_requests where id = new.id),
    'An account is on file under this id already.');
  -- Whoever approves it is told nothing of the prices.
  if not private.may_price_by(new.settings ->> 'price_list_id', new.territory_id) then new.settings := new.settings - 'price_list_id'; end if;
  return new;
end $$;
