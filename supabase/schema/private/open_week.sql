-- The week under which something of a store is filed, such as a sale or a payment: the given week or, if that is turned in already, the next open
-- one. Otherwise it would stand on no check-in sheet. A week that ends up to three days after a turned-in one counts as turned in, too, because the
-- distributor may have changed the weekday on which weeks end.
-- A week that was reopened takes new entries again, even if a later week is turned in. It takes none if the later week's sheet was turned
-- in for it, too (`claim_week`).
create or replace function private.open_week(week date, store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  closed constant date := private.closed_for(store);
begin
  if (week <= private.filed_until(closed)) is not true or week > private.filed_until(coalesce(private.left_behind(store), '-infinity')) and (
    -- The week was reopened if all sheets that cover it are open, and none of them was turned in together with a later sheet (`claim_week`). Several
    -- may cover it, and one of these may have been turned in by itself since.
    select bool_and(submitted_at is null and claim_week is null) from rn_week_checkins s
    where territory_id = (select territory_id from accounts where id = store)
      -- The first two of these conditions follow from the third. Without them, Postgres would look through the sheets of all years, again for each
      -- row of a store that moves.
      and covers_since <= week and week_ending >= week - 3 and week between private.filed_since(s) and private.filed_until(week_ending))
  then
    return week;
  end if;
  return private.pay_week(closed + 7, (select distributor_id from accounts where id = store));
end $$;
