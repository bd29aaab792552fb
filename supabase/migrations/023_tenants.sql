-- No row may refer to a row of another distributor. A key that can't be null names what the row belongs to, and the row rules check that. All other
-- foreign keys, and all to territories, get the distributor's id as a second column here. Later migrations write theirs in this way.
do $$
declare
  key record;
begin
  create temporary table links on commit drop as
  select k.conname as name, k.conrelid::regclass as rows_of, a.attname as link, k.confrelid::regclass as target,
         case k.confdeltype when 'n' then format('on delete set null (%I)', a.attname) when 'c' then 'on delete cascade'
                            when 'r' then 'on delete restrict' else '' end as going
  from pg_constraint k
  join pg_attribute a on a.attrelid = k.conrelid and a.attnum = k.conkey[1]
  where k.contype = 'f' and k.connamespace = 'public'::regnamespace and (not a.attnotnull or k.confrelid = 'territories'::regclass)
    and array[k.conrelid, k.confrelid] <@ array(select attrelid from pg_attribute where attname = 'distributor_id');

  for key in select distinct target from links loop
    execute format('alter table %s add unique (distributor_id, id)', key.target);
  end loop;
  for key in select * from links loop
    execute format('alter table %s drop constraint %I, add constraint %2$I foreign key (distributor_id, %I) references %s (distributor_id, id) %s',
      key.rows_of, key.name, key.link, key.target, key.going);
  end loop;
end $$;
