create table rn_special_orders (
  id uuid not null default gen_random_uuid() primary key,
  status text not null default 'requested' check (status in ('requested', 'approved', 'declined', 'fulfilled', 'revoked')),
  requested_by uuid not null,
  raised_by uuid,
  requested_at timestamptz not null default now(),
  approved_at timestamptz,
  approved_by uuid,
  declined_at timestamptz,
  declined_by uuid,
  decline_reason text,
  revoked_at timestamptz,
  revoked_by uuid,
  revoke_reason text,
  updated_at timestamptz not null default now(),
  distributor_id uuid not null references distributors,
  territory_id uuid,
  account_id uuid not null references accounts on delete cascade,
  account_name text,
  is_test boolean not null default false,
  product_id uuid,
  part_no text not null,
  description text,
  qty numeric(12,3) not null check (qty > 0),
  needed_by date,
  note text,
  visit_id uuid,
  fulfilled_at timestamptz,
  fulfilled_by uuid,
  stock_order_id uuid,
  -- When the part was put on the load ticket of a van.
  loaded_at timestamptz,
  -- The van that the part lies on, or that it was handed over from; else null.
  van_id uuid,
  invoiced_at timestamptz,
  invoice_id uuid,
  refused_at timestamptz,
  unique (distributor_id, id),
  foreign key (distributor_id, invoice_id) references rn_invoices(distributor_id, id) on delete set null (invoice_id),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id),
  foreign key (distributor_id, stock_order_id) references rn_stock_docs(distributor_id, id) on delete set null (stock_order_id),
  foreign key (distributor_id, van_id) references rn_stock_locations(distributor_id, id) on delete set null (van_id),
  foreign key (distributor_id, visit_id) references rn_visits(distributor_id, id) on delete set null (visit_id)
);
call private.guard_figures('rn_special_orders');
alter table rn_special_orders enable row level security;

create policy reads on rn_special_orders for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or (select private.my_role()) = 'warehouse_manager' or (select private.may('build_stock_order'))));
create policy changes on rn_special_orders for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or (select private.my_role()) = 'warehouse_manager' or (select private.may('build_stock_order'))));
create policy adds on rn_special_orders for insert with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.') and private.check(requested_by = (select auth.uid())
    or (select private.is_admin()) and requested_by in (select id from profiles where distributor_id = (select private.my_distributor())), 'This can only be recorded under your own login.'));
create policy rn_so_del_own on rn_special_orders for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by))));

create index on rn_special_orders (account_id, status);
create index on rn_special_orders (visit_id);
create index on rn_special_orders (stock_order_id);
create index on rn_special_orders (invoice_id);
create index on rn_special_orders (distributor_id, updated_at desc);
create index on rn_special_orders (distributor_id) where status = 'requested';

create trigger rn_so_adjust_guard before update on rn_special_orders
  for each row when ((new.qty, new.needed_by, new.note) is distinct from (old.qty, old.needed_by, old.note))
  execute function private.special_order_asker();
create or replace trigger rn_special_orders_05_id before update of id on rn_special_orders for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_special_orders_10_guard before insert or update on rn_special_orders for each row execute function private.request_guard('approve_special_order', '{qty,needed_by,note}', '{}', '', '{}');

-- Trigger for special orders: notes whether a new one is only a test, and who has marked one as arrived (`fulfilled_by`), and when.
create trigger rn_special_orders_15_stamp before insert or update on rn_special_orders
  for each row execute function private.special_order_stamp();

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_special_orders_20_stamp before insert or update on rn_special_orders for each row execute function private.request_stamp();

-- Sends a special order on its way when somebody marks it filled on the page. If a stock order or the warehouse's shelf fills it,
-- `rn_stock_order_receive` or `private.fill_from_shelf` sends it.
create trigger rn_special_orders_40_send after update on rn_special_orders for each row
  when (old.fulfilled_at is null and new.fulfilled_at is not null and new.van_id is null and private.from_page())
  execute function private.send_filled();

-- Trigger for approved special orders: fills them from the warehouse's stock, if that has enough.
create trigger rn_special_orders_40_shelf after update on rn_special_orders
  for each row when (old.status = 'requested' and new.status = 'approved') execute function private.fill_approved();

-- Trigger that sets a call's status anew when one of its special orders is requested, changed, declined, revoked or deleted, because this changes
-- what the call owes.
create trigger rn_special_orders_60_settle after delete on rn_special_orders for each row execute function private.settle_request();

-- Trigger for a special order that arrives on a van: adds it to the van's stock.
create trigger rn_special_orders_60_van after update on rn_special_orders for each row
  when (old.fulfilled_at is null and new.fulfilled_at is not null and new.van_id is not null)
  execute function private.come_in();
create trigger rn_special_orders_61_settle after insert on rn_special_orders for each row
  when (new.status = 'requested') execute function private.settle_request();
create trigger rn_special_orders_62_settle after update on rn_special_orders for each row
  when (old.status = 'requested' and old.qty <> new.qty or old.status <> new.status and new.status in ('declined', 'revoked'))
  execute function private.settle_request();
