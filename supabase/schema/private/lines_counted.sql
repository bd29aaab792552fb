-- Trigger that has a store's `rn_shelf_years` added up anew when the lines of its calls change.
create or replace function private.lines_counted() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  calls uuid[];
begin
  if tg_op = 'UPDATE' then
    calls := array(
      select unnest(array[w.visit_id, l.visit_id]) from was w join written l using (id)
      where (w.visit_id, w.part_no, w.counted, w.ordered, w.delivered) is distinct from (l.visit_id, l.part_no, l.counted, l.ordered, l.delivered));
  else
    calls := array(select distinct visit_id from written);
  end if;
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from visit_date)::integer, 'shelf' from rn_visits where id = any (calls)
  on conflict do nothing;
  return null;
end $$;
