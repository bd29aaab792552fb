-- Trigger that has each fiscal year of a territory begin with the week after the last week of the year before. So each week's sales pay a bonus in
-- one year only. A difference of three days is let through, because weeks may have ended on another day when one of the years was set up. The trigger
-- runs at the end of the transaction: if a year gets longer, the next one is moved in the same save.
create or replace function private.keep_years_apart() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  one record;
begin
  for one in
    select fiscal_year, first_week_ending + 7 * (weeks - 1) as ends, next_year, begins
    from (select *, lead(fiscal_year) over years as next_year, lead(first_week_ending) over years as begins
          from rn_sales_plans where territory_id = new.territory_id window years as (order by fiscal_year)) plan
    where next_year is not null and new.fiscal_year in (fiscal_year, next_year)
  loop
    perform private.check(one.begins >= one.ends + 4 and (one.begins <= one.ends + 10 or one.next_year > one.fiscal_year + 1),
      format('Fiscal %s ends with the week ending %s, and fiscal %s begins with the one ending %s. Each week belongs to one year.',
        one.fiscal_year, to_char(one.ends, 'MM/DD/YYYY'), one.next_year, to_char(one.begins, 'MM/DD/YYYY')));
  end loop;
  return null;
end $$;
