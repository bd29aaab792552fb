-- A new store gets the id of its request. So a request with the id of an existing store is refused. If the request itself is on file already, it is
-- left to the primary key, whose error tells the page that its first try was saved.
create or replace function private.account_request_id() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from accounts where id = new.id) or exists (select from rn_account_requests where id = new.id),
    'An account is on file under this id already.');
  -- The approver isn't shown which price list is requested. So a list that the person who asks may not choose is left out here.
  if not private.may_price_by(new.settings ->> 'price_list_id', new.territory_id) then new.settings := new.settings - 'price_list_id'; end if;
  return new;
end $$;
