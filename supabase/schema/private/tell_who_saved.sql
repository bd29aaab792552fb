-- Tells the person who had saved a call that a later save has changed the same figures. The page writes these figures into `unread`. This trigger
-- adds for whom they are (`to`) and who has changed them (`by`). Once they are read, the page writes null, which removes only those for its own
-- login.
create or replace function private.tell_who_saved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.unread := case
    when new.unread is null then (select jsonb_agg(c) from jsonb_array_elements(old.unread) c where c ->> 'to' <> auth.uid()::text)
    when old.visited_by <> auth.uid() then coalesce(old.unread, '[]') || (
      select coalesce(jsonb_agg(c || jsonb_build_object('to', old.visited_by, 'by', rn_person_name(auth.uid()))), '[]')
      from jsonb_array_elements(new.unread) c)
    else old.unread end;
  return new;
end $$;
