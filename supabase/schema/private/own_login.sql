-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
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
