-- Begins an act at a store: locks what decides about it (`private.hold`), and lets row rules ask about this store only (`private.this_store`).
-- Refuses if the store was deleted.
-- If it was deleted as the copy of another store, the act is at the store that was kept: devices may still hold work for the copy.
create or replace function private.enter_store(store uuid) returns void language plpgsql as $$
begin
  if store is distinct from private.this_store() then
    perform private.hold(store);
    perform private.look_into(store);
  end if;
  if store is distinct from private.this_store() then
    perform private.check(not private.is_deleted('accounts', private.standing_store(store)), 'That store has been deleted meanwhile.');
  end if;
end $$;
