create or replace function private.keep_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  paper text;
begin
  new.account_name := coalesce((select name from accounts where id = new.account_id), new.account_name);
  if tg_op = 'INSERT' then return new; end if;
  -- A save can be on its way for days. One that later ones have overtaken changes nothing, and its sender gets back what stands.
  if private.is_overtaken(new.updated_at, old.updated_at) then return old; end if;

  new.source := old.source;
  new.created_at := old.created_at;
  -- Live paper keeps its call open, whoever closes it meanwhile. A count held on a device can land after the last signature: only a rep
  -- who takes the delivery back reopens the call himself.
  paper := private.status_by_paper(new.id);
  if paper = 'open' or paper = 'complete' and old.status = 'complete' and (old.carried_by_rep or not new.carried_by_rep) then
    new.status := paper;
  end if;
  return new;
end $$;
