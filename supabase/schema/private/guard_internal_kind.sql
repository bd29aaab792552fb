create or replace function private.guard_internal_kind() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin(), 'Only a distributor admin can mark an account as the territory''s own.');
  return new;
end $$;
