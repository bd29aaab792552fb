create table rn_term_changes (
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
  old_terms text,
  new_terms text not null,
  note text,
  -- If the approval was taken back: values that somebody had changed again since the approval, in words. They stay as they are.
  kept text
);
call private.guard_figures('rn_term_changes');
alter table rn_term_changes enable row level security;

create policy reads on rn_term_changes for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy changes on rn_term_changes for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy adds on rn_term_changes for insert with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.') and private.check(requested_by = (select auth.uid()), 'This can only be recorded under your own login.'));
create policy removes on rn_term_changes for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())))));

create index on rn_term_changes (account_id, status);
create unique index rn_term_changes_one_open on rn_term_changes (account_id) where status = 'requested';
create index on rn_term_changes (distributor_id, updated_at desc);
create index on rn_term_changes (distributor_id) where status = 'requested';

create or replace trigger rn_term_changes_05_id before update of id on rn_term_changes for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_term_changes_10_guard before insert or update on rn_term_changes for each row execute function private.request_guard('approve_term_change', '{new_terms}', '{}', '', '{old_terms}');

-- Trigger for requests for other terms of payment that are made or corrected: writes the present terms into them as the old ones.
create trigger rn_term_changes_15_corrected before update on rn_term_changes
  for each row when (new.approved_at is null and new.new_terms <> old.new_terms) execute function private.term_change_stamp();
create trigger rn_term_changes_15_stamp before insert on rn_term_changes
  for each row execute function private.term_change_stamp();

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_term_changes_20_stamp before insert or update on rn_term_changes for each row execute function private.request_stamp();

-- Trigger that gives a store the requested terms of payment once they are approved. If the approval is taken back, the store gets the old ones again.
-- If somebody has set yet others since, those stay, and `kept` names them.
create trigger rn_term_changes_30_settings before update on rn_term_changes
  for each row when (new.status <> old.status and new.status in ('approved', 'revoked')) execute function private.term_change_effect();
