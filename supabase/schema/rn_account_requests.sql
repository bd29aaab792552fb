-- Requests for new stores. `settings` and `contacts`: what a store takes over once its request is approved.
create table rn_account_requests (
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
  territory_id uuid not null,
  name text not null check (name ~ '\S'),
  settings jsonb,
  contacts jsonb,
  note text,
  account_id uuid,
  account_no text,
  foreign key (distributor_id, account_id) references accounts(distributor_id, id) on delete set null (account_id),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_account_requests');
alter table rn_account_requests enable row level security;

create policy reads on rn_account_requests for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or territory_id = any ((select private.worked_territories())::uuid[]) or false));
create policy changes on rn_account_requests for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or territory_id = any ((select private.worked_territories())::uuid[]) or false));
create policy adds on rn_account_requests for insert with check (private.check(distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]), 'That territory is outside your reach.') and private.check(requested_by = (select auth.uid()), 'This can only be recorded under your own login.'));
create policy removes on rn_account_requests for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by))));
create policy clears on rn_account_requests for delete using (
  distributor_id = (select private.my_distributor()) and status = 'declined' and (select auth.uid()) in (requested_by, raised_by));

create index on rn_account_requests (territory_id, status);
create index on rn_account_requests (account_id);
create index on rn_account_requests (distributor_id, updated_at desc);
create index on rn_account_requests (distributor_id) where status = 'requested';

create or replace trigger rn_account_requests_05_id before update of id on rn_account_requests for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_account_requests_10_guard before insert or update on rn_account_requests for each row execute function private.request_guard('approve_new_account', '{}', '{account_id,account_no}', 'An approved account is retired from its own page, not taken back here.', '{}');
create trigger rn_account_requests_15_approval before update on rn_account_requests
  for each row when (new.approved_at is distinct from old.approved_at) execute function private.account_request_approval();

-- A new store gets the id of its request. So a request with the id of an existing store is refused. If the request itself is on file already, it is
-- left to the primary key, whose error tells the page that its first try was saved.
create trigger rn_account_requests_15_id before insert on rn_account_requests for each row execute function private.account_request_id();

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_account_requests_20_stamp before insert or update on rn_account_requests for each row execute function private.request_stamp();
