-- For functions that change a store's machines: locks them, and refuses a login that may not work at this store. To such a login, the machines would
-- only seem to be gone.
create or replace function private.hold_machines(store uuid) returns void language plpgsql as $$
begin
  perform private.work_store(store);
  perform private.lock_machines(store);
end $$;
