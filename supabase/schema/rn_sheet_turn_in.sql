-- Turns in a check-in sheet. Refuses if the sheet would claim another sum than the person saw. Sent again, it changes nothing.
--   p_total  all that the sheet claims: its expenses, and those of earlier weeks that are turned in with it
--   p_cash   what is due for cash payouts (`private.rings_due`), whatever was typed for "Rings"
create or replace function rn_sheet_turn_in(p_sheet uuid, p_total numeric, p_cash numeric) returns void language plpgsql as $$
declare
  sheet rn_week_checkins;
  total numeric;
  cash numeric;
begin
  perform private.hold_weeks(p_sheet);
  -- With this, a trigger has the sheet claim its payouts and expenses (`private.claim_cash`). The sums below are those of what it has claimed.
  update rn_week_checkins set submitted_at = now(), submitted_by = auth.uid(), updated_at = now()
  where id = p_sheet and submitted_at is null returning * into sheet;
  if not found then
    perform private.check(exists (select from rn_week_checkins where id = p_sheet), 'This territory''s sheet is not yours to fill in.');
    return;
  end if;
  select coalesce(sum(coalesce(exp_rings, 0) + coalesce(exp_auto, 0) + coalesce(exp_travel, 0) + coalesce(exp_gas, 0) + coalesce(exp_demo, 0)
    + coalesce((select sum(amount) from rn_week_checkin_items where checkin_id = c.id), 0)), 0)
  into total from rn_week_checkins c
  where id = sheet.id and claim_week is null or territory_id = sheet.territory_id and claim_week = sheet.week_ending;
  cash := private.rings_due(sheet);
  perform private.check(total = p_total, format('The expenses come to %s by now, not to %s. Look them over, and turn the sheet in again.',
    private.money(total), private.money(p_total)));
  perform private.check(cash = p_cash, format('The cash payouts come to %s by now, not to %s. Look them over, and turn the sheet in again.',
    private.money(cash), private.money(p_cash)));
end $$;
