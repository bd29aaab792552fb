-- The tables whose rows belong to a store or to a territory. `link`: the column that names it, `account_id` or `territory_id`. The tables are found
-- by this column, so those of later migrations are found, too.
-- Three kinds are left out: tables to which only the database adds rows; tables whose rows stay when the store or territory is deleted, and only lose
-- its id; and tables whose rows are deleted with a row that names it, too, as a call's lines are with their call.
create or replace function private.tables_naming(link text) returns setof text language sql stable as $$
  select c.relname::text
  from pg_class c join pg_attribute a on a.attrelid = c.oid and a.attname = link
  where c.relnamespace = 'public'::regnamespace and c.relkind = 'r'
    and exists (select from pg_policy where polrelid = c.oid and polpermissive and polcmd in ('a', '*'))
    and not exists (
      select from pg_constraint k
      where k.conrelid = c.oid and k.contype = 'f' and (a.attnum = any (k.conkey) and k.confdeltype = 'n' or k.confdeltype = 'c' and exists (
        select from pg_attribute where attrelid = k.confrelid and attname = link)
        and (select bool_and(attnotnull) from pg_attribute where attrelid = c.oid and attnum = any (k.conkey))))
  order by 1 $$;
