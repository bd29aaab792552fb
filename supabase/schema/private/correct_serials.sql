-- A serial number that is typed or corrected on a document is corrected on the store's machine, too. This happens after the signature was cleared:
-- the machine was handed over when the document was signed first, and signing again writes no other one. If a number that is new on the document
-- stands at another of its machines already, somebody has typed it on the store's record meanwhile, and nothing changes.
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
