-- What a page may change. Reps rename their stores; where a store stands is the distributor's business.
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
  -- The group hands the store to further logins. A store is put into one and taken out, and never goes from one to another. No row comes back
  -- where that was refused.
  if new.group_id is distinct from old.group_id and not (private.may('manage_groups') and (new.group_id is null
      or old.group_id is null and exists (select from account_groups where id = new.group_id and distributor_id = new.distributor_id))) then
    if tg_op = 'UPDATE' then return null; end if;
    new.group_id := null;
  end if;
  return new;
end $$;
