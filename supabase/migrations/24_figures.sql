-- Every figure is a number and every day one of the calendar: with any other nothing could ever be added up or told by month again.
do $$
declare
  rows_of record;
begin
  for rows_of in
    select c.relname as name,
           string_agg(format(case a.atttypid when 'numeric'::regtype then 'abs(%I) < ''Infinity''' else 'isfinite(%I)' end, a.attname),
                      ' and ') as test
    from pg_class c join pg_attribute a on a.attrelid = c.oid
    where c.relnamespace = 'public'::regnamespace and c.relkind = 'r' and c.relname like 'rn\_%'
      and a.atttypid in ('numeric'::regtype, 'date'::regtype, 'timestamptz'::regtype)
    group by c.relname
  loop
    execute format('alter table %I add constraint %I check (%s)', rows_of.name, rows_of.name || '_figures', rows_of.test);
  end loop;
end $$;
