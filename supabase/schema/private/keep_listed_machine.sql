-- Trigger that keeps a machine from being deleted while it is on a signed or printed agreement or receipt: the paper is drawn from its machines.
create or replace function private.keep_listed_machine() returns trigger language plpgsql as $$
begin
  perform private.check(private.gone_out(old.agreement_id) is null,
    format('This machine is on a %s agreement and stays on it.', private.gone_out(old.agreement_id)));
  perform private.check(private.gone_out(old.return_id) is null,
    format('This machine is on a %s receipt and stays on it.', private.gone_out(old.return_id)));
  return old;
end $$;
