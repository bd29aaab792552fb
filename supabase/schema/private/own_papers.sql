-- For logins that work no store. As subqueries in the rules these two would make the engine expect long work, and prepare for it, on every read.
create or replace function private.own_papers() returns setof uuid
language plpgsql stable security definer parallel restricted set search_path = public, pg_temp as $$
begin
  return query select id from rn_invoices where account_id = any (array (select * from private.own_accounts())) and status = 'signed';
end $$;
