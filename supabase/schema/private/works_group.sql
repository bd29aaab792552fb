-- Whether the caller works all stores of a group.
create or replace function private.works_group(id uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return not exists (select from accounts a where a.group_id = works_group.id and a.id not in (select * from private.worked_accounts()));
end $$;
