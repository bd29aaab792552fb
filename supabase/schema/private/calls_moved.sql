-- Trigger that has a store's `private.purchase_years` added up anew when its history of earlier years changes: the store's documents count from the
-- day after its last call there.
create or replace function private.calls_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stores uuid[];
begin
  -- One transaction may change a dealer's calls while another one matches the dealer with a store. The second waits here, to see what the first has
  -- written.
  perform pg_advisory_xact_lock(hashtextextended('history ' || d, 0)) from (select distinct distributor_id as d from touched order by 1) t;
  stores := array(
    select account_id from touched
    union
    select m.account_id from rn_history_months m
    join (select distinct distributor_id, territory_code, dealer_name from touched) d using (distributor_id, dealer_name)
    where coalesce(m.territory_code, '') = coalesce(d.territory_code, ''));
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from doc_date)::integer, 'purchases' from rn_invoices where account_id = any (stores)
  on conflict do nothing;
  return null;
end $$;
