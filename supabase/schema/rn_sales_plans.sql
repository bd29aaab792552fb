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

create index on rn_sales_plans (distributor_id);

-- What a year pays is the distributor admin's word. Everybody else's new year starts with the distributor's rates and keeps them.
create trigger rn_plan_terms_guard before insert or update on rn_sales_plans for each row execute function private.plan_terms();
create or replace trigger rn_sales_plans_05_id before update of id on rn_sales_plans for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for rows of a territory that more people read than may change them: they are judged as they stand, too, and stay with their
-- territory. Its argument says whose they are.
create trigger rn_sales_plans_10_territory before update on rn_sales_plans
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s figures are not yours to change.');

-- A week's sales pay a bonus in one year: each begins with the week after the one before it has ended. Another day may have closed the week when
-- either was set up. Asked once all that is saved together stands, because a longer year moves the next one on.
create constraint trigger rn_sales_plans_50_apart after insert or update on rn_sales_plans deferrable initially deferred
  for each row when (private.from_page()) execute function private.keep_years_apart();
