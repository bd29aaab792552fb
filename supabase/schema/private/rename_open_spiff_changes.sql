create or replace function private.rename_open_spiff_changes() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_spiff_changes set part_no = private.stands_for(new)
  where account_product_id = new.id and status = 'requested' and part_no <> private.stands_for(new);
  return null;
end $$;
