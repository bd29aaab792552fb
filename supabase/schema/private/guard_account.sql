-- Trigger that decides what a page may change about a store. Reps may rename their stores. Only admins may move a store to another territory, retire
-- it or restore it.
create or replace function private.guard_account() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check((new.distributor_id <> old.distributor_id) is not true, 'An account stays with its distributor.');
  perform private.check(tg_op = 'INSERT' or new.territory_id is not distinct from old.territory_id or private.is_admin(),
    'Only a distributor admin can move an account to another territory.');
  perform private.check(new.archived_at is not distinct from old.archived_at or private.is_admin(),
    'Only a distributor admin can retire or restore an account.');
  new.archived_by := case
    when new.archived_at is null then null
    when new.archived_at is distinct from old.archived_at then auth.uid()
    else old.archived_by end;
  -- Through a group, further logins reach the store. So only logins that manage groups may put a store into one or take it out, and nobody may move
  -- it from one group straight to another. If that is refused, an update writes and returns no row, and a new store gets no group.
  if new.group_id is distinct from old.group_id and not (private.may('manage_groups') and (new.group_id is null
      or old.group_id is null and exists (select from account_groups where id = new.group_id and distributor_id = new.distributor_id))) then
    if tg_op = 'UPDATE' then return null; end if;
    new.group_id := null;
  end if;
  return new;
end $$;
