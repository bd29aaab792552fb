-- The parts of a transfer, a load or a stock order.
create table rn_stock_doc_lines (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  stock_doc_id uuid not null references rn_stock_docs on delete cascade,
  product_id uuid,
  part_no text not null,
  qty_requested numeric(12,3) not null default 0,
  qty_received numeric(12,3),
  sort integer not null default 0,
  note text,
  added_at timestamptz,
  pulled_at timestamptz,
  pulled_by uuid,
  special_order_id uuid,
  created_at timestamptz not null default now(),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id),
  foreign key (distributor_id, special_order_id) references rn_special_orders(distributor_id, id) on delete set null (special_order_id)
);
call private.guard_figures('rn_stock_doc_lines');
alter table rn_stock_doc_lines enable row level security;

create policy seen on rn_stock_doc_lines
  using (distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) or exists (select from rn_stock_docs d where d.id = stock_doc_id)))
  with check (distributor_id = (select private.my_distributor()));

create index on rn_stock_doc_lines (stock_doc_id, sort);
create index on rn_stock_doc_lines (special_order_id);

create or replace trigger rn_stock_doc_lines_05_id before update of id on rn_stock_doc_lines for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to the lines of loads and transfers. Only the sending van writes those of a transfer, until it has signed. On a load, the
-- van writes what it asks for and what it has received, and the warehouse what it has pulled. Once the load is received, its lines stay as they are.
create trigger rn_stock_doc_lines_10_guard before insert or update or delete on rn_stock_doc_lines
  for each row when (private.from_page()) execute function private.guard_stock_doc_line();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_stock_doc_lines_11_login after insert or update on rn_stock_doc_lines
  for each row execute function private.own_login('pulled_by');

-- A special order whose line is gone rides on no ticket any more. If its whole ticket was discarded, it joins another one of its van that nobody has
-- pulled yet. Without such a ticket, or while somebody is just saving that one, it waits for the van's next ticket.
create trigger rn_stock_doc_lines_30_unload after delete on rn_stock_doc_lines
  for each row when (old.special_order_id is not null) execute function private.unload_special_order();
