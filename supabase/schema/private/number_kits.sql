-- Trigger that sets the number under which kits are billed (`bill_no`). If a kit's `part_no` and `part_short` differ only in leading zeros, it is
-- billed under the longer one, unless that is another product's `part_no`.
-- All other billing numbers are loaded from the accounting system, and stay.
create or replace function private.number_kits() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  distributor uuid;
begin
  for distributor in select distinct distributor_id from written loop
    update rn_products k set bill_no = n.bill_no
    from (
      select k.id, case when not exists (
        select from rn_products o where o.distributor_id = distributor and o.part_no = l.longer and o.id <> k.id) then l.longer end as bill_no
      from rn_products k, lateral (select case when length(k.part_short) > length(k.part_no) then k.part_short else k.part_no end as longer) l
      where k.distributor_id = distributor and k.is_kit and k.part_short <> k.part_no and ltrim(k.part_short, '0') = ltrim(k.part_no, '0')
    ) n
    where k.id = n.id and k.bill_no is distinct from n.bill_no and (k.bill_no is null or k.bill_no in (k.part_no, k.part_short));
  end loop;
  return null;
end $$;
