-- Whether the caller may give the stores of a group (`through`) to a store's login (`person`), or take them away. The caller has to work at the
-- login's home store and at all stores of the group. With the capability `manage_groups`, the home store is enough. Distributor admins also need a
-- capability that lets them add such logins.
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
