-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create or replace function private.own_login() returns trigger language plpgsql as $$
declare
  written jsonb := to_jsonb(new);
  stood jsonb := to_jsonb(old);
  person text;
begin
  if private.from_page() then
    foreach person in array tg_argv loop
      perform private.check(written ->> person is null or written ->> person = auth.uid()::text or written -> person = stood -> person,
        'This can only be recorded under your own login.');
    end loop;
  end if;
  return null;
end $$;
