-- Reopens a check-in sheet. `p_seen`: when it was turned in, as the person saw it. A sheet that was turned in again since stays as it is.
create or replace function rn_sheet_reopen(p_sheet uuid, p_seen timestamptz) returns void language plpgsql as $$
begin
  perform private.hold_weeks(p_sheet);
  -- With this, a trigger has the sheet let go of what it has claimed (`private.claim_cash`).
  update rn_week_checkins set submitted_at = null, submitted_by = null, updated_at = now() where id = p_sheet and submitted_at = p_seen;
end $$;
