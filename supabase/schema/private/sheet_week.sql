-- On which sheet a payout stands whose run is filed in a week, where that is another one: what is claimed already stays with the sheet that has done so.
-- What stays on such a sheet counts as claimed.
create or replace function private.sheet_week(line rn_spiff_lines, was date, filed date) returns date language plpgsql as $$
begin
  return nullif(case when private.kept_on(line, was) is null then private.open_week(filed, line.account_id)
                     else coalesce(line.claim_week, was) end, filed);
end $$;
