-- Saves what was changed on a form, and nothing else of its rows: two people at one record both keep theirs. Of each row `key` finds it on
-- file, `changes` are written, and `seen` says how these may have stood there for all the page knows: one state, or several after an answer
-- that never came. `rest` is what the row needs besides where it is not on file; without it none is made. `there` says whether the form has shown
-- it: such a row that is gone counts as changed by somebody else, with a blank `field` and nothing that `stands`. A row with `gone` is taken off.
-- Where somebody else has put something into one of the same fields meanwhile, nothing is written at all, and `others` answers how they stand.
-- What has a status, a call, paper, a request, is no form: it has acts of its own.
create or replace function rn_rows_save(p_table text, p_rows jsonb) returns jsonb language plpgsql as $$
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
  made jsonb := '[]';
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
    if stands is null then
      continue when sent ? 'gone';
      if not sent ? 'rest' then return '{"deleted": true}'; end if;
      made := made || ((sent -> 'rest') || (sent -> 'key'));
      -- Pages of 1.0.0, open since before the update, don't say it: of a row by an id they have shown something unless `seen` holds an empty state.
      others := others || (
        select coalesce(jsonb_agg(jsonb_build_object('key', sent -> 'key', 'field', field)), '[]')
        from jsonb_object_keys(case when sent ? 'there' then '{"": null}' else sent #> '{seen,0}' end) field
        where coalesce((sent ->> 'there')::boolean,
          sent -> 'key' ? 'id' and not exists (select from jsonb_array_elements(seen) one where jsonb_strip_nulls(one) = '{}')));
      continue;
    end if;
    others := others || (
      select coalesce(jsonb_agg(jsonb_build_object('key', sent -> 'key', 'field', field, 'stands', stands -> field)), '[]')
      from jsonb_object_keys(sent #> '{seen,0}') field
      where (sent ? 'gone' or stands -> field <> typed -> field) and not exists (
        select from jsonb_array_elements(seen) one
        where one -> field = stands -> field
          or translate(coalesce(one ->> field, ''), blanks, '') = translate(coalesce(stands ->> field, ''), blanks, '')
          -- An empty column reads as no tick, or as none.
          or stands ->> field is null and one ->> field ~ '^(false|[0.]+)$'));
  end loop;
  if made <> '[]' and private.is_left_over(p_table, made) then return '{"deleted": true}'; end if;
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
