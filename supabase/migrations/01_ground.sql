-- Who may touch what unless a later file says otherwise, and small helpers that every topic uses.

-- Depending on its age a project of the service hands everything new in `public` to everybody, or next to nothing to anybody.
-- Here nobody reads or calls anything without a session, a login gets what row rules can narrow (`truncate`, for one, passes them),
-- and so does the edge function, which they don't bind.
alter default privileges revoke execute on functions from public;
alter default privileges in schema public revoke all on tables from anon, authenticated, service_role;
alter default privileges in schema public revoke all on sequences from anon, authenticated, service_role;
alter default privileges in schema public revoke all on functions from anon;
alter default privileges in schema public grant select, insert, update, delete on tables to authenticated, service_role;
alter default privileges in schema public grant execute on functions to authenticated, service_role;

-- Helpers of rules and triggers. REST does not expose this schema.
create schema private;
grant usage on schema private to authenticated, service_role;
alter default privileges in schema private grant execute on functions to authenticated, service_role;

-- Guards bind what a client itself writes. Effects and functions that run as their owner pass them.
create function private.from_page() returns boolean language sql stable parallel safe as $$
  select current_user = 'authenticated' $$;

-- The test of a row rule that refuses with a sentence for the person instead of the engine's words.
create function private.check(ok boolean, why text) returns boolean language plpgsql parallel safe as $$
begin
  if ok then return true; end if;
  raise exception '%', why;
end $$;

-- Ink is in the row: an image that lies elsewhere could be exchanged for another afterwards.
create function private.is_ink(image text) returns boolean language plpgsql parallel safe as $$
begin
  return private.check(starts_with(image, 'data:image/') is not false, 'A signature has to be drawn.');
end $$;

-- A part number as `rn_part_canon` keys it: capitals, without any white space.
create function private.part_key(written text) returns text language sql immutable parallel safe as $$
  select upper(regexp_replace(coalesce(written, ''), '[\s\u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff]+', '', 'g')) $$;

-- Trigger for tables whose `updated_at` is the database's clock.
create function private.touch() returns trigger language plpgsql as $$
begin
  new.updated_at := now();
  return new;
end $$;

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create function private.own_login() returns trigger language plpgsql as $$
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
