-- If a call or a document is corrected to another store, its rows in another table follow. The arguments name that table, and its column with the id
-- of the call or document.
create or replace function private.take_lines_along() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  execute format('update %I set account_id = $1 where %I = $2', tg_argv[0], tg_argv[1]) using new.account_id, new.id;
  return null;
end $$;
