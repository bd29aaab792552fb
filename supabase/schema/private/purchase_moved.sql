-- Trigger that has a store's `private.purchase_years` added up anew when one of its purchases is made, changed or deleted.
create or replace function private.purchase_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from day)::integer, 'purchases'
  from (values (old.account_id, old.doc_date), (new.account_id, new.doc_date)) d (account_id, day) where account_id is not null
  on conflict do nothing;
  return null;
end $$;
