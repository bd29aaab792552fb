-- Saves the rows behind a form. Only fields that were changed there are written, so two people who work on one row both keep what they have typed. If
-- somebody else has changed one of the same fields meanwhile, nothing is written, and `others` answers these fields as they stand now.
-- Otherwise it answers the `rows` as they are now. `refused`: the caller may not change one of them. `deleted`: nothing was written, because a row is
-- gone, or what it belongs to.
-- Tables with a column `status`, such as calls, documents and requests, are refused: they have functions of their own.
-- Each row in `p_rows` has
--   key       the columns that find the row
--   changes   the fields to write
--   seen      the states in which these fields may be on file, as far as the page knows: several if an earlier save got no answer
--   there     whether the form has shown the row. If it is gone, somebody else has deleted it, and `others` has it with an empty `field`
--   rest      what else a new row needs, to make it if it isn't on file. Without `rest`, no row is made
--   gone      only in rows that are to be deleted
create or replace function rn_rows_save(p_table text, p_rows jsonb) returns jsonb language plpgsql as $$
declare
  keys constant text := (select string_agg(quote_ident(key), ', ') from jsonb_object_keys(p_rows #> '{0,key}') key);
  its constant text := format('(%s) = (select %1$s from jsonb_populate_record(null::%I, $1 -> ''key''))', keys, p_table);
  is_dated constant boolean := exists (select from pg_attribute where attrelid = quote_ident(p_table)::regclass and attname = 'updated_at');
  -- Forms trim what is typed, so these characters don't count when values are compared.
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
  -- Saves to this table take turns. Locking the rows would not be enough: some may not be on file yet.
  perform pg_advisory_xact_lock(hashtextextended(p_table || private.my_distributor(), 0));
  for sent in select * from jsonb_array_elements(p_rows) loop
    -- The values as the columns hold them: otherwise a price of 9.5 would differ from 9.50.
    execute format('select to_jsonb(jsonb_populate_record(null::%1$I, $1 -> ''changes'')),
                           (select jsonb_agg(to_jsonb(s)) from jsonb_populate_recordset(null::%1$I, $1 -> ''seen'') s)', p_table)
    into typed, seen using sent;
    execute format('select to_jsonb(f) from %1$I f where %2$s for no key update', p_table, its) into stands using sent;
    -- The lock above doesn't find a row that the caller may read, but not change.
    if stands is null then execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent; end if;
    if stands is null then
      continue when sent ? 'gone';
      if not sent ? 'rest' then return '{"deleted": true}'; end if;
      made := made || ((sent -> 'rest') || (sent -> 'key'));
      -- Pages of version 1.0.0 don't send `there`. They have shown the row if its key has an `id`, and if no state in `seen` is empty.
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
      -- Somebody else has changed a field if it has neither the typed value nor one that the page knows of. An empty column is a JSON null here, so
      -- `<>` compares it like any other value.
      where (sent ? 'gone' or stands -> field <> typed -> field) and not exists (
        select from jsonb_array_elements(seen) one
        where one -> field = stands -> field
          or translate(coalesce(one ->> field, ''), blanks, '') = translate(coalesce(stands ->> field, ''), blanks, '')
          -- A form shows an empty column as a box without a tick, or as 0.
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
    -- `now()` is when this save began. It may have waited for one that began later, and `updated_at` must not go back.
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
