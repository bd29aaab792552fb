create or replace function private.guard_calendar_note() returns trigger
language plpgsql set search_path = public, pg_temp as $$
begin
  perform private.check(coalesce(old.created_by, auth.uid()) = auth.uid() or private.is_admin(),
    'Only its writer or a distributor admin can change this note.');
  return coalesce(new, old);
end $$;
