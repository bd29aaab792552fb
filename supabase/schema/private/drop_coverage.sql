create or replace function private.drop_coverage() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from role_assignments where distributor_id = old.distributor_id and scope_kind = 'territory' and scope_id = old.id;
  return null;
end $$;
