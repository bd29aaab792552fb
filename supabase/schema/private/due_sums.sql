-- Sums whose rows a transaction has changed. They are added up as it ends: once, and while nobody has to wait for it long.
create table private.due_sums (
  by_transaction xid8 not null default pg_current_xact_id(),
  account_id uuid not null,
  year integer not null,
  what text not null check (what in ('purchases', 'shelf')),
  primary key (by_transaction, account_id, year, what)
);

-- The first one adds up all of them, each transaction in the same order: else two would wait for each other.
create constraint trigger due_sums_add_up after insert on private.due_sums deferrable initially deferred
  for each row execute function private.add_up_due();
