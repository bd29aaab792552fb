-- Sets the limits for all columns of these tables: impossible figures and days and endless texts are refused, and a row keeps its id. Call it in
-- every migration that makes a table or a column. Older rows aren't checked, so they can't stop the migration.
create or replace procedure private.guard_figures(variadic tables regclass[]) language plpgsql as $$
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
