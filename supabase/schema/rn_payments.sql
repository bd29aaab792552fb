-- Money received, for a document or on account. The payments of a submitted document stay when it's deleted.
create table rn_payments (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  territory_id uuid,
  invoice_id uuid,
  -- The document that the payment was moved from, because that one is void or deleted.
  moved_from uuid,
  -- The payment that this one takes off again, with an amount below zero: the money was not kept, but the week of that payment was turned in already.
  returns uuid unique,
  method text not null check (method in ('check', 'cash', 'card')),
  amount numeric(12,2) not null,
  reference text,
  notes text,
  received_on date not null,
  week_ending date,
  received_by uuid,
  created_at timestamptz not null default clock_timestamp(),
  check ( case when returns is null then amount > 0 else amount < 0 end)
);
call private.guard_figures('rn_payments');
alter table rn_payments enable row level security;

create policy store_workers on rn_payments using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));
create policy admins_remove on rn_payments as restrictive for delete using ((select private.is_admin()));
create policy colleagues on rn_payments as restrictive
  with check (private.check(private.is_colleague(received_by), 'That person does not belong to this distributor.'));

create index on rn_payments (invoice_id);
create index on rn_payments (account_id);
create index on rn_payments (distributor_id, week_ending, id);

create or replace trigger rn_payments_05_id before update of id on rn_payments for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards new payments that pages write, and decides on which check-in sheet they stand.
create trigger rn_payments_10_guard_insert before insert on rn_payments
  for each row when (private.from_page()) execute function private.guard_new_payment();

-- Decides what people may change on a payment:
--   - It may move from a void document to the one that replaces it, so that the money counts once. If a draft is deleted because another document of
--     its call was voided, the draft's payment moves to the void document, and waits there.
--   - The amount, the way to pay, the reference and the notes may change while the document is a draft, or after its signature was cleared, until the
--     goods are handed over. The person who changes them is then named as the one who has received the money. Once the payment stands on a turned-in
--     check-in sheet, only an admin may change them.
--   - A payment that is sent again as it is changes nothing, and is accepted.
create trigger rn_payments_10_guard_update before update on rn_payments
  for each row when (private.from_page()) execute function private.guard_payment();
