-- Whether any of the new rows in `made`, for the table `rows_of`, belongs to something that was deleted: a store, a territory, a price list. Whether
-- the caller may write the rows is left to the row rules.
create or replace function private.is_left_over(rows_of text, made jsonb) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  owner record;
  is_gone boolean;
begin
  for owner in
    select k.confrelid::regclass as rows_of, a.attname as link
    from pg_constraint k, unnest(k.conkey, k.confkey) pair (own, theirs)
    join pg_attribute a on a.attnum = own
    join pg_attribute id on id.attnum = theirs and id.attname = 'id'
    where k.conrelid = quote_ident(is_left_over.rows_of)::regclass and k.contype = 'f' and k.confdeltype = 'c'
      and a.attrelid = k.conrelid and id.attrelid = k.confrelid
  loop
    execute format('select exists (select from jsonb_array_elements($1) one
                      where one ->> %1$L is not null and not exists (select from %2$s where id = (one ->> %1$L)::uuid))', owner.link, owner.rows_of)
    into is_gone using made;
    if is_gone then return true; end if;
  end loop;
  return false;
end $$;
