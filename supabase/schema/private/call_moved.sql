-- Trigger that has a store's `rn_shelf_years` added up anew when one of its calls is deleted, or gets another day, week or store. The sums depend on
-- the order of the calls.
create or replace function private.call_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from day)::integer, 'shelf'
  from (values (old.account_id, old.visit_date), (new.account_id, new.visit_date)) c (account_id, day) where account_id is not null
  on conflict do nothing;
  return null;
end $$;
