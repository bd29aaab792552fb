-- On which week's check-in sheet a payout stands once it is moved to the week `filed`; null if that is the sheet of `filed` itself. A payout that a
-- sheet has claimed stays there. Any other goes onto the open sheet if `filed` is turned in already. `was`: the payout's week before.
-- A payout that has to stay on the sheet of its store's old territory (`private.kept_on`) counts as claimed, even while that sheet is
-- open.
create or replace function private.sheet_week(line rn_spiff_lines, was date, filed date) returns date language plpgsql as $$
begin
  return nullif(case when private.kept_on(line, was) is null then private.open_week(filed, line.account_id)
                     else coalesce(line.claim_week, was) end, filed);
end $$;
