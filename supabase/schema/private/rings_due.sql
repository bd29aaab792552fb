-- The amount for "Rings" on a turned-in sheet: the cash payouts that it has claimed, less the Rings of earlier weeks that it claims, too.
-- Payouts of stores that have left the territory count, too, though the caller may not read them any more (`security definer`).
create or replace function private.rings_due(sheet rn_week_checkins) returns numeric
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return coalesce((select sum(paid) from rn_spiff_lines where claimed_on = sheet.id and method = 'cash'), 0)
    - coalesce((select sum(exp_rings) from rn_week_checkins where territory_id = sheet.territory_id and claim_week = sheet.week_ending), 0);
end $$;
