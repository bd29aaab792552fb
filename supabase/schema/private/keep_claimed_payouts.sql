-- What a sheet was turned in for is corrected by a payout of its own. Lines that go along with their run pass for the database's own doing.
create or replace function private.keep_claimed_payouts() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin() or tg_table_name = 'rn_spiff_runs' and not exists (
    select from rn_spiff_lines where run_id = old.id and claimed_on is not null),
    'This week has been turned in, so its payouts can no longer change.');
  return coalesce(new, old);
end $$;
