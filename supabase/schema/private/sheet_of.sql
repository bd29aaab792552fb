-- The territory on whose check-in sheet a store's week stands: one that the store has left, if that had turned in the week by then, or else the
-- territory that the store is on now. A sheet also has what is filed up to three days after its week.
create or replace function private.sheet_of(store uuid, week date) returns uuid
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return coalesce((select territory_id from private.left_territories where account_id = store and until >= week - 3 order by until limit 1),
                  (select territory_id from accounts where id = store));
end $$;
