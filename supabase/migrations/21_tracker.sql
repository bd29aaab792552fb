-- The sales tracker: a territory's goals for the year, the weekly sales that no document here carries, and what sold off the shelves.

create table rn_sales_plans (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  fiscal_year integer not null,
  first_week_ending date not null,
  weeks integer not null default 52 check (weeks between 4 and 53),
  quota numeric(14, 2),
  bonus_quota numeric(14, 2),
  oem_quota numeric(14, 2),
  q_weights numeric[] default '{0.22,0.26,0.26,0.26}' check (cardinality(q_weights) = 4),
  q_bonus_rate numeric default 0.02 check (q_bonus_rate between 0 and 0.5),
  annual_bonus_rate numeric default 0.005 check (annual_bonus_rate between 0 and 0.5),
  additional_bonus_rate numeric default 0.015 check (additional_bonus_rate between 0 and 0.5),
  oem_q_bonus_rate numeric default 0.005 check (oem_q_bonus_rate between 0 and 0.5),
  oem_year_reward text,
  unique (territory_id, fiscal_year)
);
create index on rn_sales_plans (distributor_id);

alter table rn_sales_plans enable row level security;
-- Whoever reads a plan or a week may try to change it: the test of the new values then says why not.
create policy workers on rn_sales_plans
  using (distributor_id = (select private.my_distributor())
    and ((select private.manages()) or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
      distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
      'This territory''s figures are not yours to change.')
    and private.check((select private.may('set_quotas')), 'Your login may not set quotas.'));
create policy removes on rn_sales_plans as restrictive for delete using (
  territory_id = any ((select private.worked_territories())::uuid[]) and (select private.may('set_quotas')));

create trigger rn_sales_plans_10_territory before update on rn_sales_plans
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s figures are not yours to change.');

-- What a year pays is the distributor admin's word. Everybody else's new year starts with the distributor's rates and keeps them.
create function private.plan_terms() returns trigger language plpgsql as $$
declare
  usual rn_distributor_settings;
begin
  if not private.from_page() or private.my_role() = 'distributor_admin' then return new; end if;
  if tg_op = 'UPDATE' then
    new.q_weights := old.q_weights;
    new.q_bonus_rate := old.q_bonus_rate;
    new.annual_bonus_rate := old.annual_bonus_rate;
    new.additional_bonus_rate := old.additional_bonus_rate;
    new.oem_q_bonus_rate := old.oem_q_bonus_rate;
    new.oem_year_reward := old.oem_year_reward;
  else
    select * into usual from rn_distributor_settings where distributor_id = new.distributor_id;
    new.q_bonus_rate := coalesce(usual.quota_q_bonus_rate, 0.02);
    new.annual_bonus_rate := coalesce(usual.quota_annual_rate, 0.005);
    new.additional_bonus_rate := coalesce(usual.quota_additional_rate, 0.015);
    new.oem_q_bonus_rate := coalesce(usual.quota_oem_q_rate, 0.005);
    new.oem_year_reward := usual.quota_oem_reward;
  end if;
  return new;
end $$;
create trigger rn_plan_terms_guard before insert or update on rn_sales_plans for each row execute function private.plan_terms();

create table rn_sales_weeks (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  week_ending date not null,
  sales numeric(12, 2),
  oem_sales numeric(12, 2),
  source text not null check (source in ('typed', 'import')),
  unique (territory_id, week_ending)
);
create index on rn_sales_weeks (distributor_id, week_ending);

alter table rn_sales_weeks enable row level security;
create policy workers on rn_sales_weeks
  using (distributor_id = (select private.my_distributor())
    and ((select private.manages()) or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
    'This territory''s figures are not yours to change.'));
create policy removes on rn_sales_weeks as restrictive for delete using (territory_id = any ((select private.worked_territories())::uuid[]));
create trigger rn_sales_weeks_10_territory before update on rn_sales_weeks
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s figures are not yours to change.');

-- A workbook never takes the place of what somebody typed, whenever that was.
create function private.keep_typed_week() returns trigger language plpgsql as $$ begin return null; end $$;
create trigger rn_sales_weeks_20_typed before update on rn_sales_weeks
  for each row when (old.source = 'typed' and new.source = 'import') execute function private.keep_typed_week();

-- A week that has neither figure is none: left standing as typed, it would keep a workbook out.
create function private.drop_blank_week() returns trigger language plpgsql as $$
begin
  delete from rn_sales_weeks where id = new.id;
  return null;
end $$;
create trigger rn_sales_weeks_30_blank after insert or update on rn_sales_weeks
  for each row when (new.sales is null and new.oem_sales is null) execute function private.drop_blank_week();

-- Units that left the shelves against units put on them, in one calendar year, for the stores given or else for every one in reach.
-- One value, since the service cuts a list of rows. Only what lies between two counts is known to have sold. A plan kept for any list of
-- stores would take a distributor's calls one by one, and compiling it would take longer than running it.
create function rn_sold_vs_restocked_json(p_year integer, p_accounts uuid[]) returns jsonb
language plpgsql stable set plan_cache_mode = force_custom_plan set jit = off as $$
declare
  stores uuid[] := coalesce(p_accounts, array (
    select id from accounts where id not in (select account_id from rn_account_settings where internal_kind is not null)));
begin
  return (
    with line as (
      select *, count(counted) over (partition by account_id, part) as counts from private.shelf_lines(stores, p_year)
    ), moved as (
      select account_id, part, max(counted) filter (where n = 1) as first, max(counted) filter (where n = counts) as last,
             sum(put) filter (where n < counts) as restocked
      from line where n > 0 and counts > 1
      group by account_id, part
    ), priced as (
      select p.account_id, private.part_name(c.part_no, p.part_no) as part, max(p.total_service) as price
      from rn_account_pricing p
      left join private.spellings(private.my_distributor()) c on c.k = private.part_key(p.part_no)
      where p.account_id = any (stores)
      group by 1, 2
    )
    select coalesce(jsonb_agg(jsonb_build_object('account_id', account_id, 'part', part, 'sold', sold, 'restocked', restocked,
                                                 'price', price, 'revenue', sold * price)), '[]')
    from moved left join priced using (account_id, part), lateral (select first + restocked - last as sold) s);
end $$;
