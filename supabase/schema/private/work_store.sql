-- Begins an act at a store like `private.enter_store`, and refuses logins that don't work this store, those of drivers for instance. A store that was
-- deleted as a copy is refused, too, because the callers write rows of this very store.
create or replace function private.work_store(store uuid) returns void language plpgsql as $$
begin
  perform private.enter_store(store);
  if (store = private.this_store()) is not true then
    perform private.check(not private.is_deleted('accounts', store), 'That store has been deleted meanwhile.');
    raise exception 'That store is outside your reach.';
  end if;
end $$;
