-- What each store bought in a year on this system's documents. Each list has a value for each month: how many documents there were, and what they
-- cost without the incentive. `all_documents` and `all_cost` include test documents. Documents up to the store's last call in `rn_history_visits`
-- don't count: those purchases are in the history of earlier years. The sums are kept, because no report could add up the documents of many years in
-- time.
create table private.purchase_years (
  account_id uuid not null,
  year integer not null,
  documents integer[] not null,
  cost numeric[] not null,
  all_documents integer[] not null,
  all_cost numeric[] not null,
  primary key (account_id, year)
);
