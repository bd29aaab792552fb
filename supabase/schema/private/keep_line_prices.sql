-- Notes in `rn_line_prices` how these shelf lines are priced from today on, if that has changed. A line's first row also counts for all the time
-- before, and takes up whatever else is changed on the day that it was made. Call `private.lock_prices` first: a store's shelf and its settings can
-- be saved at the same moment, and the second save has to see what the first has written.
create or replace function private.keep_line_prices(lines uuid[]) returns void language plpgsql as $$
declare
  line record;
  latest rn_line_prices;
  priced rn_line_prices;
begin
  for line in
    select l.*, a.price_list_id, a.labor_rate as account_labor_rate, a.markup as account_markup, d.today
    from rn_account_products l
    join (select id, private.today(id) as today from distributors offset 0) d on d.id = l.distributor_id
    left join rn_account_settings a on a.account_id = l.account_id
    where l.id = any (lines)
  loop
    select * into latest from rn_line_prices p where p.account_id = line.account_id and p.part_no = line.part_no order by effective_from desc limit 1;
    priced := jsonb_populate_record(latest, to_jsonb(line));
    continue when priced is not distinct from latest;
    priced.effective_from := case when latest.written_on is null or latest.effective_from = '1900-01-01' and latest.written_on = line.today
                                  then '1900-01-01' else line.today end;
    priced.written_on := line.today;
    delete from rn_line_prices where account_id = priced.account_id and part_no = priced.part_no and effective_from = priced.effective_from;
    insert into rn_line_prices select priced.*;
  end loop;
end $$;
