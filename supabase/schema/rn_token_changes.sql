create table rn_token_changes (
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
  colour text not null check (colour in ('black', 'platinum', 'orange', 'green', 'red', 'blue')),
  old_value numeric,
  new_value numeric not null check (new_value >= 0),
  note text,
  -- If the approval was taken back: values that somebody had changed again since the approval, in words. They stay as they are.
  kept text
);
call private.guard_figures('rn_token_changes');
alter table rn_token_changes enable row level security;

create policy reads on rn_token_changes for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy changes on rn_token_changes for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy adds on rn_token_changes for insert with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.') and private.check(requested_by = (select auth.uid()), 'This can only be recorded under your own login.'));
create policy removes on rn_token_changes for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())))));

create index on rn_token_changes (account_id, status);
create unique index rn_token_changes_one_open on rn_token_changes (account_id, colour) where status = 'requested';
create index on rn_token_changes (distributor_id, updated_at desc);
create index on rn_token_changes (distributor_id) where status = 'requested';

create or replace trigger rn_token_changes_05_id before update of id on rn_token_changes for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_token_changes_10_guard before insert or update on rn_token_changes for each row execute function private.request_guard('approve_spiff_change', '{new_value}', '{}', '', '{old_value}');

-- Trigger for requests for another token value that are made or corrected: writes the present value into them as the old one.
create trigger rn_token_changes_15_corrected before update on rn_token_changes
  for each row when (new.approved_at is null and new.new_value <> old.new_value) execute function private.token_change_stamp();
create trigger rn_token_changes_15_stamp before insert on rn_token_changes
  for each row execute function private.token_change_stamp();

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_token_changes_20_stamp before insert or update on rn_token_changes for each row execute function private.request_stamp();

-- Trigger that sets the requested value of a token once it is approved. If the approval is taken back, the old value counts again. If somebody has
-- set yet another one since, that stays, and `kept` names it.
create trigger rn_token_changes_30_rates before update on rn_token_changes
  for each row when (new.status <> old.status and new.status in ('approved', 'revoked')) execute function private.token_change_effect();
