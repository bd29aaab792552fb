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
-- that never came. `rest` is what the row needs besides where it is not on file; without it none is made.
-- Where somebody else has put something into one of the same fields meanwhile, nothing is written at all, and `others` answers how they stand.
create function rn_rows_save(p_table text, p_rows jsonb) returns jsonb language plpgsql as $$
declare
  -- In one order for everybody, so that no two wait for each other.
  ordered constant jsonb := (select jsonb_agg(sent order by sent -> 'key') from jsonb_array_elements(p_rows) sent);
  keys constant text := (select string_agg(quote_ident(key), ', ') from jsonb_object_keys(p_rows #> '{0,key}') key);
  its constant text := format('(%s) = (select %1$s from jsonb_populate_record(null::%I, $1 -> ''key''))', keys, p_table);
  -- Whoever comes second here has seen the first: their save is the later one, whatever the clocks say.
  stamp constant text := (select ', updated_at = greatest(now(), f.updated_at)' from pg_attribute
                          where attrelid = quote_ident(p_table)::regclass and attname = 'updated_at');
  sent jsonb;
  stands jsonb;
  typed jsonb;
  seen jsonb;
  names text;
  others jsonb := '[]';
  written jsonb := '[]';
begin
  for sent in select * from jsonb_array_elements(ordered) loop
    -- One at a time, also while the row is not on file yet.
    perform pg_advisory_xact_lock(hashtextextended(p_table || (sent ->> 'key'), 0));
    -- As the columns hold them: a price of 9.5 is one of 9.50.
    execute format('select to_jsonb(f), to_jsonb(jsonb_populate_record(null::%1$I, $1 -> ''changes'')),
                           (select jsonb_agg(to_jsonb(s)) from jsonb_populate_recordset(null::%1$I, $1 -> ''seen'') s)
                    from %1$I f where %2$s for no key update', p_table, its) into stands, typed, seen using sent;
    others := others || (
      select coalesce(jsonb_agg(jsonb_build_object('key', sent -> 'key', 'field', field, 'stands', stands -> field)), '[]')
      from jsonb_object_keys(sent #> '{seen,0}') field
      where stands -> field not in ('null', typed -> field) and not exists (select from jsonb_array_elements(seen) one where one -> field = stands -> field));
  end loop;
  if others <> '[]' then return jsonb_build_object('others', others); end if;

  for sent in select * from jsonb_array_elements(ordered) loop
    names := (select string_agg(quote_ident(name), ', ') from jsonb_object_keys(sent -> 'changes') name);
    execute format('update %1$I f set (%2$s) = (select %2$s from jsonb_populate_record(null::%1$I, $1 -> ''changes''))%3$s where %4$s returning to_jsonb(f)',
      p_table, names, stamp, its) into stands using sent;
    if stands is null and sent ? 'rest' then
      sent := (sent -> 'rest') || (sent -> 'changes') || (sent -> 'key') || case when stamp is null then '{}' else jsonb_build_object('updated_at', now()) end;
      names := (select string_agg(quote_ident(name), ', ') from jsonb_object_keys(sent) name);
      execute format('insert into %I as f (%s) select %2$s from jsonb_populate_record(null::%1$I, $1) returning to_jsonb(f)',
        p_table, names) into stands using sent;
    end if;
    if stands is not null then written := written || stands; end if;
  end loop;
  return jsonb_build_object('rows', written);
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
