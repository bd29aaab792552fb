create or replace function private.look_into(store uuid) returns void language plpgsql as $$
begin
  store := private.standing_store(store);
  if store is distinct from private.this_store() and store in (select * from private.worked_accounts()) then
    perform set_config('fieldhand.store', store::text, true);
  end if;
end $$;
