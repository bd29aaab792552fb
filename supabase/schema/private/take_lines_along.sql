-- Trigger for the heads of such lines, named by its arguments: a call or document that is put right to another store takes its lines along.
create or replace function private.take_lines_along() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  execute format('update %I set account_id = $1 where %I = $2', tg_argv[0], tg_argv[1]) using new.account_id, new.id;
  return null;
end $$;
