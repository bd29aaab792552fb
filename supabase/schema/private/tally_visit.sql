create or replace function private.tally_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if (old.account_id, old.status) is not distinct from (new.account_id, new.status) then return null; end if;
  if tg_op <> 'INSERT' then perform private.tally(old.account_id, 'visit', old.status, false, -1); end if;
  if tg_op <> 'DELETE' then perform private.tally(new.account_id, 'visit', new.status, false, 1); end if;
  return null;
end $$;
