create or replace function private.name_submitter() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.submitted_name := case when new.submitted_by is not distinct from old.submitted_by then old.submitted_name
                             else (select name from profiles where id = new.submitted_by) end;
  return new;
end $$;
