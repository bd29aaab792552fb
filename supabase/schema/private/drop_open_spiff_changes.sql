-- When a line is taken off a shelf, an open request for other incentives on it is deleted, too. A decided one stays as a record.
create or replace function private.drop_open_spiff_changes() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from rn_spiff_changes where account_product_id = old.id and status = 'requested';
  return old;
end $$;
