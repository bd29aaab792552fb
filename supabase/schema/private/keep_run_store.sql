create or replace function private.keep_run_store() returns trigger language plpgsql as $$
begin
  perform private.check((new.account_id, new.distributor_id) = (old.account_id, old.distributor_id), 'These payouts belong to another store.');
  return new;
end $$;
