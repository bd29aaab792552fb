-- Inserts rows from JSON into a table. Only the columns that they name are written; the others get their defaults, as if a page had sent the rows.
-- `known_by`: the columns of a unique key. A row that is on file under the same key is updated.
create or replace function private.write_rows(into_table regclass, sent jsonb, known_by text default null) returns void language plpgsql as $$
declare
  brought text[] := array(select distinct quote_ident(name) from jsonb_array_elements(sent) line, jsonb_object_keys(line) name);
begin
  if brought = '{}' then return; end if;
  -- Rows that have waited on a device may name a product that was deleted meanwhile. They are written without it.
  if 'product_id' = any (brought) then
    sent := (
      select jsonb_agg(line || jsonb_build_object('product_id', (select id from rn_products where id = (line ->> 'product_id')::uuid)) order by nth)
      from jsonb_array_elements(sent) with ordinality a (line, nth));
  end if;
  execute format('insert into %s (%s) select %2$s from jsonb_populate_recordset(null::%1$s, $1)', into_table, array_to_string(brought, ', '))
    || coalesce(' on conflict (' || known_by || ') do update set '
      || (select string_agg(name || ' = excluded.' || name, ', ') from unnest(brought) name), '') using sent;
end $$;
