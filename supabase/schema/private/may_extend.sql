-- May the caller, who could issue this store login, also give it the stores of this group? Stores that the caller doesn't work take somebody
-- who manages groups.
create or replace function private.may_extend(person uuid, through uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.works()
    and (private.my_role() <> 'distributor_admin' or rn_can('manage_users') or rn_can('approve_login_request'))
    and exists (select from account_groups where id = through and distributor_id = private.my_distributor())
    and (rn_can('manage_groups')
      or not exists (select from accounts where group_id = through and id not in (select * from private.worked_accounts())))
    and exists (
      select from profiles
      where id = person and role in ('manager', 'advisor', 'parts') and dealer_id in (select * from private.worked_accounts()));
end $$;
