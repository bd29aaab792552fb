-- The signed documents that a store's login may read. Row rules call this function, because Postgres would expect a subquery to take long, and would
-- prepare for that on every read.
create or replace function private.own_papers() returns setof uuid
language plpgsql stable security definer parallel restricted set search_path = public, pg_temp as $$
begin
  return query select id from rn_invoices where account_id = any (array (select * from private.own_accounts())) and status = 'signed';
end $$;
