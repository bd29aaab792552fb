-- The sums that a transaction has to add up anew, because it has changed their rows: `purchases` are in `private.purchase_years`, `shelf` in
-- `rn_shelf_years`. The transaction does that at its end. So it adds up each sum only once, and others don't wait long for its locks.
create table private.due_sums (
  by_transaction xid8 not null default pg_current_xact_id(),
  account_id uuid not null,
  year integer not null,
  what text not null check (what in ('purchases', 'shelf')),
  primary key (by_transaction, account_id, year, what)
);

-- Trigger that adds up a transaction's `private.due_sums` at its end. It runs for each row, but the first run adds up all of them. It does so in the
-- same order in every transaction: otherwise two could wait for each other.
create constraint trigger due_sums_add_up after insert on private.due_sums deferrable initially deferred
  for each row execute function private.add_up_due();
