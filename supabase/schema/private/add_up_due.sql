-- Trigger that adds up a transaction's `private.due_sums` at its end. It runs for each row, but the first run adds up all of them. It does so in the
-- same order in every transaction: otherwise two could wait for each other.
create or replace function private.add_up_due() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  due record;
begin
  for due in
    with due as (delete from private.due_sums where by_transaction = new.by_transaction returning account_id, year, what)
    select * from due order by account_id, year, what
  loop
    -- Two transactions may add up the same store's sums. The second waits here, and then sees what the first has written.
    perform pg_advisory_xact_lock(hashtextextended('sums ' || due.account_id, 0));
    if due.what = 'shelf' then
      perform private.keep_shelf(due.account_id, due.year);
    else
      perform private.keep_purchases(due.account_id, due.year);
    end if;
  end loop;
  return null;
end $$;
