-- Trigger that sets a call's status anew when one of its special orders is requested, changed, declined, revoked or deleted, because this changes
-- what the call owes.
create or replace function private.settle_request() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.settle_call(coalesce(new.visit_id, old.visit_id));
  return null;
end $$;
