-- The price list for parts that aren't on a store's shelf: the store's own. A throw-away account without a list gets the one that most stores of its
-- territory have, because what is written off needs a value, too.
create or replace function private.value_list(store uuid) returns uuid language plpgsql stable as $$
begin
  return (
    select coalesce(s.price_list_id, case when s.internal_kind = 'writeoff' then (
      select o.price_list_id from accounts a join rn_account_settings o on o.account_id = a.id
      where a.territory_id = own.territory_id and a.archived_at is null and o.internal_kind is null and o.price_list_id is not null
      group by o.price_list_id order by count(*) desc, min(a.id::text) limit 1) end)
    from accounts own join rn_account_settings s on s.account_id = own.id
    where own.id = store);
end $$;
