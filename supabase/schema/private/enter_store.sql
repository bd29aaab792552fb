-- What a device still holds of a copy goes on to the store that was kept.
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
