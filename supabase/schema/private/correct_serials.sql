-- Machines are handed over once. A serial that is put right or typed at last, after the ink was cleared, reaches the one sold under the old; unless
-- it was read off another one of them meanwhile, and typed at the store's own card.
create or replace function private.correct_serials() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  for nth in 1 .. coalesce(greatest(cardinality(old.serials), cardinality(new.serials)), 0) loop
    update rn_account_equipment set serial_no = nullif(btrim(new.serials[nth]), '')
    where new.serials[nth] is distinct from old.serials[nth]
      and (new.serials[nth] = any (old.serials) or not exists (
        select from rn_account_equipment
        where invoice_id = new.invoice_id and part_no = new.part_no and serial_no = nullif(btrim(new.serials[nth]), '')))
      and id = (
      select id from rn_account_equipment
      where invoice_id = new.invoice_id and part_no = new.part_no and serial_no is not distinct from nullif(btrim(old.serials[nth]), '')
      limit 1);
  end loop;
  return null;
end $$;
