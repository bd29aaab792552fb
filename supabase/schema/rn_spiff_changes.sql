create table rn_spiff_changes (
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
  account_product_id uuid,
  part_no text not null,
  old_advisor numeric,
  old_tech numeric,
  old_alt numeric,
  new_advisor numeric,
  new_tech numeric,
  new_alt numeric,
  note text,
  -- If the approval was taken back: values that somebody had changed again since the approval, in words. They stay as they are.
  kept text,
  foreign key (distributor_id, account_product_id) references rn_account_products(distributor_id, id) on delete set null (account_product_id)
);
call private.guard_figures('rn_spiff_changes');
alter table rn_spiff_changes enable row level security;

create policy reads on rn_spiff_changes for select using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy changes on rn_spiff_changes for update using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())) or false));
create policy adds on rn_spiff_changes for insert with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.') and private.check(requested_by = (select auth.uid()), 'This can only be recorded under your own login.'));
create policy removes on rn_spiff_changes for delete using (distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or status = 'requested' and ((select auth.uid()) in (requested_by, raised_by) or (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())))));

create index on rn_spiff_changes (account_id, status);
create index on rn_spiff_changes (account_product_id);
create unique index rn_spiff_changes_one_open on rn_spiff_changes (account_product_id) where status = 'requested';
create index on rn_spiff_changes (distributor_id, updated_at desc);
create index on rn_spiff_changes (distributor_id) where status = 'requested';

create or replace trigger rn_spiff_changes_05_id before update of id on rn_spiff_changes for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create trigger rn_spiff_changes_10_guard before insert or update on rn_spiff_changes for each row execute function private.request_guard('approve_spiff_change', '{new_advisor,new_tech,new_alt}', '{}', '', '{old_advisor,old_tech,old_alt}');

-- Trigger for requests for other incentives that are made or corrected: writes the present incentives into them as the old ones.
create trigger rn_spiff_changes_15_corrected before update on rn_spiff_changes for each row
  when (new.approved_at is null and (new.new_advisor, new.new_tech, new.new_alt) is distinct from (old.new_advisor, old.new_tech, old.new_alt))
  execute function private.spiff_change_stamp();
create trigger rn_spiff_changes_15_stamp before insert on rn_spiff_changes
  for each row execute function private.spiff_change_stamp();

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create trigger rn_spiff_changes_20_stamp before insert or update on rn_spiff_changes for each row execute function private.request_stamp();

-- Trigger that gives a shelf line the requested incentives once they are approved. If the approval is taken back, the line gets the old ones again,
-- except for those that somebody has changed since: these stay, and `kept` names them.
create trigger rn_spiff_changes_30_shelf before update on rn_spiff_changes
  for each row when (new.status <> old.status and new.status in ('approved', 'revoked')) execute function private.spiff_change_effect();
