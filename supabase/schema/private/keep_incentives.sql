-- If the distributor wants changes of incentives approved, and this login can't approve them, a save leaves the three incentives of a shelf line as
-- they are. The other columns are written. The save is not refused, because a page also sends incentives that nobody has touched: if one was approved
-- in the meantime, the whole shelf would fail.
-- A part that comes back to the shelf gets the incentives that it had there last, also if its number is written in another way. So does a line that
-- is changed to another part. A new line whose part was never there gets those that the page sends.
create or replace function private.keep_incentives() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stand numeric[] := case tg_op when 'UPDATE' then array[old.advisor_incentive, old.tech_incentive, old.alt_incentive] end;
begin
  if (select spiff_approval from rn_distributor_settings where distributor_id = new.distributor_id) is not true
    or private.may('approve_spiff_change') then return new; end if;
  if tg_op = 'INSERT' or (new.part_no, new.product_id) is distinct from (old.part_no, old.product_id) then
    stand := coalesce((
      select array[advisor_incentive, tech_incentive, alt_incentive] from rn_line_prices
      where account_id = new.account_id
        and private.part_of(product_id, part_no, distributor_id) = private.part_of(new.product_id, new.part_no, new.distributor_id)
      order by effective_from desc, part_no = new.part_no desc limit 1), stand);
  end if;
  if stand is not null then
    new.advisor_incentive := stand[1]; new.tech_incentive := stand[2]; new.alt_incentive := stand[3];
  end if;
  return new;
end $$;
