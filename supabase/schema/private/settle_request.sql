-- Whoever asks for a part, withdraws that or declines it changes what its call owes.
create or replace function private.settle_request() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.settle_call(coalesce(new.visit_id, old.visit_id));
  return null;
end $$;
