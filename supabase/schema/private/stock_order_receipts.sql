-- What a receipt has answered, for whoever did not hear it.
create table private.stock_order_receipts (
  stock_doc_id uuid not null primary key references rn_stock_docs on delete cascade,
  received_by uuid not null,
  said jsonb not null
);
