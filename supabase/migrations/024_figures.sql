-- Limits for all tables: no days before 1900 or after 2200, no figures that make no sense in their column, and no endless texts. A single such value
-- breaks lists and sums for all who read them: a request of the year 300000, for instance, would hide all others. And each row keeps the id that it
-- was made with. With another one, it would take over what belongs to that id.

create function private.in_words(name text) returns text language sql immutable as $$
  select upper(left(words, 1)) || substr(words, 2) from replace(replace(name, 'qty', 'quantity'), '_', ' ') words $$;

create function private.refuse_figure(name text, written text) returns boolean language plpgsql as $$
begin
  raise exception '% can''t be right: %. Check it.', private.in_words(name), left(written, 24);
end $$;

create function private.refuse_length(name text) returns boolean language plpgsql as $$
begin
  raise exception '% can''t hold that much. Shorten it.', private.in_words(name);
end $$;

-- The lowest and the highest value that a column may have, by its type and name. For texts, ids and JSON, `highest` is a number of bytes, and
-- `lowest` is null. If the column is a list, `type` is that of its elements. If several lines below fit, the first one counts.
create function private.range_of(type regtype, name text, out lowest text, out highest text) language sql stable as $$
  select lowest, highest
  from (values
    ('date', '', '1900-01-01', '2200-12-31'),
    ('timestamptz', '', '1900-01-01T00:00Z', '2200-12-31T23:59:59Z'),
    ('integer,numeric', '^(fiscal_)?year$', '1900', '2200'),
    ('numeric', '^(account_)?labor_(rate|cost)$', '0', '10000'),
    ('numeric', '^labor_(time|hours)$', '0', '1000'),
    ('numeric', 'markup$', '-1', '1000'),
    ('integer', '^call_frequency_weeks$', '0', '520'),
    ('numeric', '^par(_at_visit)?$', '0', '999999.999'),
    ('numeric', '^((retail|labor|sold)_)?price$|^((advisor|tech|alt|container)_)?incentive$|^(advisor|tech)_spiff$|^new_(advisor|tech|alt)$|^additional_parts$',
      '0', '999999999'),
    ('numeric', '^(qty.*|lost_qty|counted|expected|ordered|suggested|delivered)$', '-999999.999', '999999.999'),
    ('numeric', 'quota$', '0', '999999999999'),
    ('integer,numeric', '', '-999999999', '999999999'),
    ('text', '^(signature|logo_data)$', null, '1000000'),
    ('text', '^(terms_body|serials|members)$', null, '100000'),
    -- Names, numbers and the like. Lists are sorted and searched by them, so they have to be short.
    ('text', '(^|_)(name|no|short|email|code|title|label|key)$', null, '1000'),
    ('text', '', null, '20000'),
    ('uuid', '', null, '100000'),
    ('jsonb', '', null, '500000')) r (types, names, lowest, highest)
  where type = any (string_to_array(types, ',')::regtype[]) and name ~ names limit 1 $$;

-- Answers the first number or day in a JSON value that no column may have; null if there is none. JSON is checked for such values, because it
-- may be written into columns later, for instance when a request is approved.
create function private.beyond(value jsonb) returns text language sql immutable parallel safe as $$
  select jsonb_path_query_first(value, '$.** ? (@.type() == "number" && (@ > 999999999999 || @ < -999999999999)
    || @.type() == "string" && @ like_regex "^[0-9]{4,}-[0-9]{2}-[0-9]{2}($|[T ])" && !(@ like_regex "^(19|2[01])[0-9]{2}-|^2200-"))') #>> '{}' $$;

create function private.keep_id() returns trigger language plpgsql as $$
begin
  new.id := old.id;
  return new;
end $$;

-- Sets the limits for all columns of these tables: impossible figures and days and endless texts are refused, and a row keeps its id. Call it in
-- every migration that makes a table or a column. Older rows aren't checked, so they can't stop the migration.
create procedure private.guard_figures(variadic tables regclass[]) language plpgsql as $$
declare
  rows_of regclass;
  beyond text;
begin
  foreach rows_of in array tables loop
    select string_agg(case
        when lowest is null then format('when %s(%I) > %s then private.refuse_length(%2$L)',
          case when type = 'text'::regtype and not is_list then 'octet_length' else 'pg_column_size' end, name, highest)
          || case when type = 'jsonb'::regtype
             then format(' when private.beyond(%I) is not null then private.refuse_figure(%1$L, private.beyond(%1$I))', name) else '' end
        when is_list then format('when not (%L <= all (%I) and %L >= all (%2$I)) then private.refuse_figure(%2$L, %2$I::text)', lowest, name, highest)
        else format('when %I not between %L and %L then private.refuse_figure(%1$L, %1$I::text)', name, lowest, highest) end, ' ' order by place)
    into beyond
    from (
      select a.attname::text as name, a.attnum as place, t.typcategory = 'A' as is_list,
             case when t.typcategory = 'A' then t.typelem else t.oid end::regtype as type
      from pg_attribute a join pg_type t on t.oid = a.atttypid
      where a.attrelid = rows_of and a.attnum > 0 and not a.attisdropped and a.attgenerated = ''
    ) c, private.range_of(type, name)
    where highest is not null and (type <> 'uuid'::regtype or is_list);

    execute format('alter table %s drop constraint if exists figures', rows_of);
    if beyond is not null then
      execute format('alter table %s add constraint figures check (case %s else true end) not valid', rows_of, beyond);
    end if;
    if exists (select from pg_attribute where attrelid = rows_of and attname = 'id') then
      execute format('create or replace trigger %I before update of id on %s for each row when (new.id <> old.id) execute function private.keep_id()',
        'rn_' || regexp_replace(rows_of::text, '^(public\.)?(rn_)?', '') || '_05_id', rows_of);
    end if;
  end loop;
end $$;

do $$
declare
  -- `rn_invoice_totals` and `rn_shelf_years` are left out. Triggers add them up from rows that are guarded, and a sum may well be larger than any of
  -- its rows.
  tables constant regclass[] := array(
    select oid from pg_class where relnamespace = 'public'::regnamespace and relkind = 'r' and relname not in ('rn_invoice_totals', 'rn_shelf_years'));
begin
  call private.guard_figures(variadic tables);
end $$;
