-- Every figure is a number with an end: over any other nothing could ever be added up again.
do $$
declare
  rows_of record;
begin
  for rows_of in
    select c.relname as name, string_agg(format('abs(%I) < ''Infinity''', a.attname), ' and ') as test
    from pg_class c join pg_attribute a on a.attrelid = c.oid
    where c.relnamespace = 'public'::regnamespace and c.relkind = 'r' and a.atttypid = 'numeric'::regtype
    group by c.relname
  loop
    execute format('alter table %I add constraint %I check (%s)', rows_of.name, rows_of.name || '_figures', rows_of.test);
  end loop;
end $$;
