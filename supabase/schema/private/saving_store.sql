-- Answers the store that a store login belongs to. Refuses every other login, and says why nothing was saved.
create or replace function private.saving_store() returns uuid language plpgsql stable as $$
declare
  store uuid := private.my_home_store();
begin
  perform private.check(store is not null, 'This login is not tied to a store, so nothing can be saved.');
  return store;
end $$;
