create table rn_sales_plans (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  fiscal_year integer not null,
  first_week_ending date not null,
  weeks integer not null default 52 check (weeks >= 4 and weeks <= 53),
  quota numeric(14,2),
  bonus_quota numeric(14,2),
  oem_quota numeric(14,2),
  q_weights numeric[] default '{0.22,0.26,0.26,0.26}' check (private.are_quarters(q_weights, 0.001)),
  q_bonus_rate numeric default 0.02 check (q_bonus_rate >= 0 and q_bonus_rate <= 0.5),
  annual_bonus_rate numeric default 0.005 check (annual_bonus_rate >= 0 and annual_bonus_rate <= 0.5),
  additional_bonus_rate numeric default 0.015 check (additional_bonus_rate >= 0 and additional_bonus_rate <= 0.5),
  oem_q_bonus_rate numeric default 0.005 check (oem_q_bonus_rate >= 0 and oem_q_bonus_rate <= 0.5),
  oem_year_reward text,
  unique (territory_id, fiscal_year),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_sales_plans');
alter table rn_sales_plans enable row level security;

-- Whoever can read a territory's goals may also try to change them: `with check` then says why that is refused. Otherwise, nothing would change, and
-- nobody would be told.
create policy workers on rn_sales_plans
  using (distributor_id = (select private.my_distributor())
    and ((select private.manages()) or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
      distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
      'This territory''s figures are not yours to change.')
    and private.check((select private.may('set_quotas')), 'Your login may not set quotas.'));
create policy removes on rn_sales_plans as restrictive for delete using (
  territory_id = any ((select private.worked_territories())::uuid[]) and (select private.may('set_quotas')));

create index on rn_sales_plans (distributor_id);

-- Trigger that lets only a distributor admin decide which bonuses a fiscal year pays. If somebody else sets up the year, it gets the distributor's
-- usual rates. If somebody else changes it, the rates stay.
create trigger rn_plan_terms_guard before insert or update on rn_sales_plans for each row execute function private.plan_terms();
create or replace trigger rn_sales_plans_05_id before update of id on rn_sales_plans for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for tables whose rows more people can read than change. Only people who work in a row's territory may change the row, and nobody may give
-- it to another territory. The trigger's argument is the sentence that others read.
create trigger rn_sales_plans_10_territory before update on rn_sales_plans
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s figures are not yours to change.');

-- Trigger that has each fiscal year of a territory begin with the week after the last week of the year before. So each week's sales pay a bonus in
-- one year only. A difference of three days is let through, because weeks may have ended on another day when one of the years was set up. The trigger
-- runs at the end of the transaction: if a year gets longer, the next one is moved in the same save.
create constraint trigger rn_sales_plans_50_apart after insert or update on rn_sales_plans deferrable initially deferred
  for each row when (private.from_page()) execute function private.keep_years_apart();
