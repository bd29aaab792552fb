-- Trigger for new calls and documents, whose `account_id` is no foreign key. If their store is being deleted at this moment, they wait here, and are
-- then refused.
create or replace function private.hold_store() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform from accounts where id = new.account_id for key share;
  perform private.check(found, 'That store is outside your reach.');
  return new;
end $$;
