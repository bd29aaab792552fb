-- Payouts that a turned-in sheet has claimed can only be changed or deleted by admins. Others correct them with a further payout. Lines that the
-- database deletes together with their run aren't checked by themselves, so the run is checked, too.
create or replace function private.keep_claimed_payouts() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin() or tg_table_name = 'rn_spiff_runs' and not exists (
    select from rn_spiff_lines where run_id = old.id and claimed_on is not null),
    'This week has been turned in, so its payouts can no longer change.');
  return coalesce(new, old);
end $$;
