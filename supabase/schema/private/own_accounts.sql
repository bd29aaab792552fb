-- The stores that a store login reads: its home store, and those of the groups handed to it.
create or replace function private.own_accounts() returns setof uuid
language plpgsql stable security definer parallel restricted rows 10 set search_path = public, pg_temp as $$
begin
  return query
    select a.id from private.me m join accounts a on a.distributor_id = m.distributor_id and a.id = m.dealer_id where m.is_store
    union
    select a.id from private.me m join accounts a on a.distributor_id = m.distributor_id
    where m.is_store and a.group_id in (select scope_id from private.my_scopes where scope_kind = 'group');
end $$;
