-- The rights that everybody has on whatever later migrations make, unless these say otherwise, and small functions that all of them use.

-- The hosted service gives each project default rights on new tables and functions. Depending on the project's age, everybody gets all of them, or
-- hardly anybody any. Here they are always the same:
-- People who haven't signed in (`anon`) get none. People who have (`authenticated`) get only what row rules can restrict, so not `truncate`, for
-- which there are no row rules. The edge function (`service_role`) gets the same, and row rules don't hold for it.
alter default privileges revoke execute on functions from public;
alter default privileges in schema public revoke all on tables from anon, authenticated, service_role;
alter default privileges in schema public revoke all on sequences from anon, authenticated, service_role;
alter default privileges in schema public revoke all on functions from anon;
alter default privileges in schema public grant select, insert, update, delete on tables to authenticated, service_role;
alter default privileges in schema public grant execute on functions to authenticated, service_role;

-- Turns off just-in-time compilation of queries. It takes up to a second, and no query here runs that long.
do $$ begin execute format('alter database %I set jit = off', current_database()); end $$;

-- Helpers of rules and triggers. REST does not expose this schema.
create schema private;
grant usage on schema private to authenticated, service_role;
alter default privileges in schema private grant execute on functions to authenticated, service_role;

-- Whether a statement runs with the rights of a person who is signed in, as the requests of pages do. Triggers that guard a table only check such
-- writes, and let functions pass that run with their owner's rights (`security definer`).
create function private.from_page() returns boolean language sql stable parallel safe as $$
  select current_user = 'authenticated' $$;

-- Answers true if `ok` is true, and otherwise refuses with the sentence `why`, which pages show as it is. Row rules and triggers call this function,
-- so that people don't have to read Postgres's words. Only sentences that end with "is outside your reach." are shown otherwise: `data/client.ts`
-- recognises them by these words, and replaces them.
create function private.check(ok boolean, why text) returns boolean language plpgsql parallel safe as $$
begin
  if ok then return true; end if;
  raise exception '%', why;
end $$;

-- The secret that `private.sealed` needs. Each database has its own.
create table private.secret (words text not null);
insert into private.secret values (gen_random_uuid()::text || gen_random_uuid());
-- A hash of a text that only the database can make. Pages get it and hand it back, for instance as the mark of the document that somebody signs. From
-- a plain hash, people who know all of the text but one figure could find that figure by trying.
create function private.sealed(text) returns text language sql stable security definer set search_path = public, pg_temp as $$
  select encode(sha256(convert_to(words || $1, 'UTF8')), 'hex') from private.secret $$;

-- Refuses a signature that isn't an image in the row itself. An image that lies elsewhere could be replaced after somebody has signed.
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

-- Saves what was changed on a form, and nothing else of its rows: two people at one record both keep theirs. Of each row `key` finds it on
-- file, `changes` are written, and `seen` says how these may have stood there for all the page knows: one state, or several after an answer
-- that never came. `rest` is what the row needs besides where it is not on file; without it none is made. A row with `gone` is taken off.
-- Where somebody else has put something into one of the same fields meanwhile, nothing is written at all, and `others` answers how they stand.
-- What has a status, a call, paper, a request, is no form: it has acts of its own.
create function rn_rows_save(p_table text, p_rows jsonb) returns jsonb language plpgsql as $$
declare
  keys constant text := (select string_agg(quote_ident(key), ', ') from jsonb_object_keys(p_rows #> '{0,key}') key);
  its constant text := format('(%s) = (select %1$s from jsonb_populate_record(null::%I, $1 -> ''key''))', keys, p_table);
  is_dated constant boolean := exists (select from pg_attribute where attrelid = quote_ident(p_table)::regclass and attname = 'updated_at');
  -- Forms trim what is typed.
  blanks constant text := E' \t\r\n';
  sent jsonb;
  stands jsonb;
  typed jsonb;
  seen jsonb;
  names text;
  others jsonb := '[]';
  written jsonb := '[]';
  refused boolean := false;
begin
  perform private.check(exists (
    select from pg_class c where oid = to_regclass('public.' || quote_ident(p_table)) and relkind = 'r'
      and not exists (select from pg_attribute where attrelid = c.oid and attname = 'status')), 'No form writes to "' || p_table || '".');
  -- One at a time, also while a row is not on file yet.
  perform pg_advisory_xact_lock(hashtextextended(p_table || private.my_distributor(), 0));
  for sent in select * from jsonb_array_elements(p_rows) loop
    -- As the columns hold them: a price of 9.5 is one of 9.50.
    execute format('select to_jsonb(jsonb_populate_record(null::%1$I, $1 -> ''changes'')),
                           (select jsonb_agg(to_jsonb(s)) from jsonb_populate_recordset(null::%1$I, $1 -> ''seen'') s)', p_table)
    into typed, seen using sent;
    execute format('select to_jsonb(f) from %1$I f where %2$s for no key update', p_table, its) into stands using sent;
    -- What may only be read is no row to that.
    if stands is null then execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent; end if;
    continue when stands is null and sent ? 'gone';
    if stands is null and not sent ? 'rest' then return '{"deleted": true}'; end if;
    others := others || (
      select coalesce(jsonb_agg(jsonb_build_object('key', sent -> 'key', 'field', field)
        || case when stands is null then '{}' else jsonb_build_object('stands', stands -> field) end), '[]')
      from jsonb_object_keys(sent #> '{seen,0}') field
      where case when stands is null
        -- A row by an id was there if anything of it was seen; of others a form may show what holds without them.
        then sent -> 'key' ? 'id' and not exists (select from jsonb_array_elements(seen) one where jsonb_strip_nulls(one) = '{}')
        else (sent ? 'gone' or stands -> field <> typed -> field) and not exists (
          select from jsonb_array_elements(seen) one
          where one -> field = stands -> field
            or translate(coalesce(one ->> field, ''), blanks, '') = translate(coalesce(stands ->> field, ''), blanks, '')
            -- An empty column reads as no tick, or as none.
            or stands ->> field is null and one ->> field ~ '^(false|[0.]+)$') end);
  end loop;
  if others <> '[]' then return jsonb_build_object('others', others); end if;

  for sent in select * from jsonb_array_elements(p_rows) loop
    if sent ? 'gone' then
      execute format('delete from %1$I f where %2$s', p_table, its) using sent;
      execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent;
      refused := refused or stands is not null;
      continue;
    end if;
    names := (select string_agg(quote_ident(name), ', ') from jsonb_object_keys(sent -> 'changes') name);
    stands := null;
    -- Whoever comes second has seen the first: theirs is the later save, whatever the clocks say.
    if names is not null then
      execute format('update %1$I f set (%2$s) = (select %2$s from jsonb_populate_record(null::%1$I, $1 -> ''changes'')) %3$s
                      where %4$s returning to_jsonb(f)',
        p_table, names, case when is_dated then ', updated_at = greatest(now(), f.updated_at)' end, its) into stands using sent;
    end if;
    if stands is null then
      execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent;
      refused := refused or stands is not null and names is not null;
    end if;
    if stands is null then
      sent := (sent -> 'rest') || (sent -> 'changes') || (sent -> 'key') || case when is_dated then '{"updated_at": "now"}' else '{}' end::jsonb;
      names := (select string_agg(quote_ident(name), ', ') from jsonb_object_keys(sent) name);
      execute format('insert into %1$I as f (%2$s) select %2$s from jsonb_populate_record(null::%1$I, $1) returning to_jsonb(f)',
        p_table, names) into stands using sent;
    end if;
    written := written || stands;
  end loop;
  return jsonb_build_object('rows', written, 'refused', refused);
end $$;

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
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
