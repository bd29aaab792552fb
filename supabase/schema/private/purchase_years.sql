-- What each store bought in a year by documents of this system, after its last call in the history, so that no month counts twice: without the
-- incentive, month by month, and on how many documents; and the same with test documents. Kept, because no report could add up the documents of
-- many years in time.
create table private.purchase_years (
  account_id uuid not null,
  year integer not null,
  documents integer[] not null,
  cost numeric[] not null,
  all_documents integer[] not null,
  all_cost numeric[] not null,
  primary key (account_id, year)
);
