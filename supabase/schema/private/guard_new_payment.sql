-- Guards new payments that pages write, and decides on which check-in sheet they stand.
create or replace function private.guard_new_payment() returns trigger language plpgsql as $$
begin
  -- A payment that is on file already is left to the primary key, whose error tells the page that its first try was saved.
  if exists (select from rn_payments where id = new.id) then return new; end if;
  perform private.work_store(new.account_id);
  new.moved_from := null;
  new.returns := null;
  new.created_at := clock_timestamp();
  -- The payment goes onto the check-in sheet of the store's present territory, even if the goods came off another territory's van.
  new.territory_id := (select territory_id from accounts where id = new.account_id);
  -- Nobody has been given money on a day to come: the device's clock is fast.
  new.received_on := least(new.received_on, private.today(new.distributor_id));
  perform private.check_year(new.received_on, new.distributor_id);
  perform private.check(new.invoice_id is null or private.is_paper_of(new.account_id, new.invoice_id),
    'This payment names a document that its store does not have.');
  -- A page sends no week as long as it doesn't know which weekday ends the week. A week that hasn't begun can't be right, either.
  if new.week_ending is null or not private.has_begun(new.week_ending, new.distributor_id) then
    new.week_ending := private.pay_week(new.received_on, new.distributor_id);
  end if;
  new.week_ending := private.open_week(new.week_ending, new.account_id);
  return new;
end $$;
