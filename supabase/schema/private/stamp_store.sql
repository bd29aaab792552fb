-- Trigger that notes the territory and the name of a new row's store, as far as the table has the columns `territory_id` and `account_name`. It
-- refuses a store of another distributor.
create or replace function private.stamp_store() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store jsonb := (select jsonb_build_object('territory_id', territory_id, 'account_name', name)
                  from accounts where id = new.account_id and distributor_id = new.distributor_id for key share);
begin
  perform private.check(store is not null, 'That store is outside your reach.');
  return jsonb_populate_record(new, store);
end $$;
