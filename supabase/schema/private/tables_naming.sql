-- Tables whose rows name a store (`account_id`) or a territory (`territory_id`), as long as they hang on no other row that does. Found by the
-- column, so that one of a later migration is found as well. Left out is what only the database writes, and what goes on without the name.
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
