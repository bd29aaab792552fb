-- Trigger that lets only a distributor admin decide which bonuses a fiscal year pays. If somebody else sets up the year, it gets the distributor's
-- usual rates. If somebody else changes it, the rates stay.
create or replace function private.plan_terms() returns trigger language plpgsql as $$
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
