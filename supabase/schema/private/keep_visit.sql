-- Trigger for all that is written to a call: a save that comes too late changes nothing, and the status follows the call's paper.
create or replace function private.keep_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  paper text;
begin
  new.account_name := coalesce((select name from accounts where id = new.account_id), new.account_name);
  if tg_op = 'INSERT' then return new; end if;
  -- A save can be on its way for days. If a later one has come in before it, it changes nothing, and the page gets the call as it is.
  if private.is_overtaken(new.updated_at, old.updated_at) then return old; end if;

  new.source := old.source;
  new.created_at := old.created_at;
  -- If the call's paper says `open`, so does the call, whatever the save says. A save doesn't open a complete call again: it may have been held on a
  -- device since before the last signature. Only a rep who takes a delivery over from the driver opens it.
  paper := private.status_by_paper(new.id);
  if paper = 'open' or paper = 'complete' and old.status = 'complete' and (old.carried_by_rep or not new.carried_by_rep) then
    new.status := paper;
  end if;
  return new;
end $$;
