-- Calls and documents carry no key to their store. What is written while the store is deleted waits here, and is then refused.
create or replace function private.hold_store() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform from accounts where id = new.account_id for key share;
  perform private.check(found, 'That store is outside your reach.');
  return new;
end $$;
