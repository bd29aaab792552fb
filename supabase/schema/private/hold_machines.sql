-- Machines that this login can't see would pass for gone.
create or replace function private.hold_machines(store uuid) returns void language plpgsql as $$
begin
  perform private.work_store(store);
  perform private.lock_machines(store);
end $$;
