-- Lets row rules know at which store this transaction does something (`private.this_store`), if the login may work there.
create or replace function private.look_into(store uuid) returns void language plpgsql as $$
begin
  store := private.standing_store(store);
  if store is distinct from private.this_store() and store in (select * from private.worked_accounts()) then
    perform set_config('fieldhand.store', store::text, true);
  end if;
end $$;
