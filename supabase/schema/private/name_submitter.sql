-- Trigger that writes the name of the person who turned in a check-in sheet. Somebody without a name is called by the part of their e-mail
-- address before the @.
create or replace function private.name_submitter() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.submitted_name := coalesce(case when new.submitted_by is not distinct from old.submitted_by then old.submitted_name end,
                                 (select coalesce(name, split_part(email, '@', 1)) from profiles where id = new.submitted_by));
  return new;
end $$;
