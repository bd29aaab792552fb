-- Which stores have left which territories, as far as the territory had turned in `day` or a later week by then. Only logins that do a rep's work get
-- an answer.
create or replace function private.left_since(day date) returns setof private.left_territories
language sql stable security definer set search_path = public, pg_temp as $$
  select l.* from private.left_territories l join accounts a on a.id = account_id
  where until >= day and distributor_id = private.my_distributor() and private.works() $$;
