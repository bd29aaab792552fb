create or replace function private.tally_invoice() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if (old.account_id, old.kind, old.status, old.ordered_at is null) is not distinct from
     (new.account_id, new.kind, new.status, new.ordered_at is null) then return null; end if;
  if tg_op <> 'INSERT' then perform private.tally(old.account_id, old.kind, old.status, old.ordered_at is not null, -1); end if;
  if tg_op <> 'DELETE' then perform private.tally(new.account_id, new.kind, new.status, new.ordered_at is not null, 1); end if;
  return null;
end $$;
