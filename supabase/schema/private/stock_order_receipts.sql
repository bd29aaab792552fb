-- What `rn_stock_order_receive` has answered for each received stock order. If the answer was lost, the same person can ask for it again.
create table private.stock_order_receipts (
  stock_doc_id uuid not null primary key references rn_stock_docs on delete cascade,
  received_by uuid not null,
  said jsonb not null
);
