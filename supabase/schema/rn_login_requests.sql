create table rn_login_requests (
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
  name text,
  email text not null,
  -- The login is made with the approver's rights. So a request can only name the roles of a store: with any other, the person who requests it could
  -- get a login with rights that they may not give.
  role text not null check (role in ('manager', 'advisor', 'parts')),
  note text,
  login_user_id uuid
);
call private.guard_figures('rn_login_requests');
alter table rn_login_requests enable row level security;

create policy reads on rn_login_requests for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy changes on rn_login_requests for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy adds on rn_login_requests for insert with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.') and private.check(requested_by = (select auth.uid()), 'This can only be recorded under your own login.'));
create policy removes on rn_login_requests for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by))));

create index on rn_login_requests (account_id, status);

-- The page finds the name of this index in an error, and then says that a login for this e-mail address waits already.
create unique index rn_login_requests_one_open on rn_login_requests (account_id, email) where status = 'requested';
create index on rn_login_requests (distributor_id, updated_at desc);
create index on rn_login_requests (distributor_id) where status = 'requested';

create or replace trigger rn_login_requests_05_id before update of id on rn_login_requests for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_login_requests_10_guard before insert or update on rn_login_requests for each row execute function private.request_guard('approve_login_request', '{}', '{login_user_id}', 'A store login is removed under Users, not taken back here.', '{}');

-- Gives a new login to its store when the request for it is approved. The login was made just before, and opens nothing until it gets its profile
-- here: somebody else may have declined the request meanwhile. An approval may also name a login that the store has already.
create trigger rn_login_requests_15_approval before update on rn_login_requests
  for each row when (new.approved_at is distinct from old.approved_at) execute function private.login_request_approval();

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_login_requests_20_stamp before insert or update on rn_login_requests for each row execute function private.request_stamp();
