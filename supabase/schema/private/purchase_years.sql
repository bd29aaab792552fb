-- What each store bought in a year on this system's documents. Each list has a value for each month: on how many calls the store bought something,
-- and what its documents of that month cost without the incentive. `all_calls` and `all_cost` include test documents. Documents up to the store's
-- last call in `rn_history_visits` don't count: those purchases are in the history of earlier years. The sums are kept, because no report could add
-- up the documents of many years in time.
create table private.purchase_years (
  account_id uuid not null,
  year integer not null,
  calls integer[] not null,
  cost numeric[] not null,
  all_calls integer[] not null,
  all_cost numeric[] not null,
  primary key (account_id, year)
);
