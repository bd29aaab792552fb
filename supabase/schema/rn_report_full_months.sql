-- By year, the last month in which enough of the distributor's dealers bought to compare it with the year before: half as many as in the busiest of
-- the last twelve, since the first month of a year is always the busiest of its year. The old sheets may end in the midst of a month. The one that
-- still runs counts for nothing: while it is the first, there is none to compare. Told by all dealers, whoever asks: of what a store bought, it reads
-- the same as its rep.
create or replace function rn_report_full_months() returns json
language sql stable security definer set search_path = public, pg_temp as $$
  with bought as (
    select year * 12 + month as at, coalesce(account_id::text, concat_ws('|', territory_code, dealer_name)) as dealer
    from rn_history_months where distributor_id = private.my_distributor() and cost > 0
    union
    select year * 12 + month, account_id::text
    from private.purchase_years p join accounts a on a.id = account_id, unnest(p.cost) with ordinality c (cost, month)
    where a.distributor_id = private.my_distributor() and c.cost > 0
      and not exists (select from rn_account_settings s where s.account_id = a.id and s.internal_kind is not null)),
  months as (
    select at, (at - 1) / 12 as year, case when at < extract(year from today) * 12 + extract(month from today) then count(*) end as dealers
    from bought, private.today(private.my_distributor()) today group by at, today),
  years as (select year, max(at) as last from months group by year)
  select coalesce(json_object_agg(year, (
    select coalesce(max(at) - y.year * 12, 0) from months m
    where m.year = y.year and dealers * 2 >= (select max(dealers) from months where at between y.last - 11 and y.last))), '{}')
  from years y $$;
