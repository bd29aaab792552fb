create table rn_special_order_turndowns (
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
  special_order_id uuid not null references rn_special_orders on delete cascade,
  part_no text,
  qty numeric,
  reason text
);
call private.guard_figures('rn_special_order_turndowns');
alter table rn_special_order_turndowns enable row level security;

create policy reads on rn_special_order_turndowns for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy changes on rn_special_order_turndowns for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy adds on rn_special_order_turndowns for insert with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.') and private.check(requested_by = (select auth.uid()), 'This can only be recorded under your own login.'));
create policy removes on rn_special_order_turndowns for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by))));

create index on rn_special_order_turndowns (account_id, status);
create unique index rn_special_order_turndowns_one on rn_special_order_turndowns (special_order_id) where status in ('requested', 'approved');
create index on rn_special_order_turndowns (distributor_id, updated_at desc);
create index on rn_special_order_turndowns (distributor_id) where status = 'requested';

create or replace trigger rn_special_order_turndowns_05_id before update of id on rn_special_order_turndowns for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_special_order_turndowns_10_guard before insert or update on rn_special_order_turndowns for each row execute function private.request_guard('approve_special_order', '{}', '{}', 'A turned-down special order stays closed. Raise a new request for the part.', '{}');

-- Trigger for new requests to turn down a special order: refuses one if the goods have not arrived, and notes the order's store, part and quantity.
create trigger rn_special_order_turndowns_15_stamp before insert on rn_special_order_turndowns
  for each row execute function private.turndown_stamp();

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_special_order_turndowns_20_stamp before insert or update on rn_special_order_turndowns for each row execute function private.request_stamp();

-- Trigger: once a store turns down a special order, its open calls may owe nothing more, and are complete then. This runs before the trigger that
-- writes special orders (`private.turndown_effect`), because everybody locks calls first.
create trigger rn_special_order_turndowns_25_settle after insert on rn_special_order_turndowns
  for each row execute function private.settle_turned_down();

-- Closes a special order once it is approved that the store turns it down: nobody brings its goods any more, and they come off their load ticket,
-- unless the warehouse has already pulled them.
create trigger rn_special_order_turndowns_30_close after insert or update on rn_special_order_turndowns
  for each row when (new.status = 'approved') execute function private.turndown_effect();
