-- Trigger for payouts: notes the week on whose check-in sheet a payout stands (`claim_week`), if that isn't the week of its run. Refuses payouts
-- whose run or payee belongs to another store.
create or replace function private.spiff_line_store() returns trigger language plpgsql as $$
declare
  filed date;
begin
  -- Pages don't decide on which sheet a payout stands: that follows from its week, and from what was turned in.
  if private.from_page() then
    new.claimed_on := old.claimed_on; new.list_week := old.list_week; new.claim_week := old.claim_week;
    if new.run_id is distinct from old.run_id then
      select week_ending into filed from rn_spiff_runs where id = new.run_id;
      new.claim_week := private.sheet_week(new, (select week_ending from rn_spiff_runs where id = old.run_id), filed);
    end if;
  elsif tg_op = 'INSERT' then
    new.claim_week := coalesce(new.claim_week, (
      select nullif(private.open_week(week_ending, account_id), week_ending) from rn_spiff_runs where id = new.run_id));
  end if;
  perform private.check((tg_op = 'INSERT' or new.account_id = old.account_id)
    and exists (select from rn_spiff_runs r where r.id = new.run_id and r.account_id = new.account_id and r.distributor_id = new.distributor_id),
    'These payouts belong to another store.');
  -- Otherwise, the bank would pay somebody at another store.
  perform private.check(new.employee_id is null or new.employee_id = old.employee_id
    or exists (select from rn_account_employees where id = new.employee_id and account_id = new.account_id),
    'This person belongs to another store.');
  return new;
end $$;
