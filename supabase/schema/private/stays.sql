-- The stores whose work stands on the sheets of a territory (`place`), and from when to when: what is filed later than `after`, up to `until`. A
-- store that has left the territory took along what wasn't turned in by then.
create or replace function private.stays(place uuid) returns table (account_id uuid, after date, until date)
language sql stable security definer set search_path = public, pg_temp as $$
  with store as (
    select id, territory_id from accounts
    where territory_id = place or id in (select account_id from private.left_territories where territory_id = place)
  ), stay as (
    select account_id, until + 3 as until, l.territory_id from private.left_territories l join store s on s.id = l.account_id
    union all
    select id, 'infinity', territory_id from store
  )
  select account_id, after, until
  from (select *, coalesce(lag(until) over (partition by account_id order by until), '-infinity') as after from stay) s
  where territory_id = place $$;
