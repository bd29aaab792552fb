-- Trigger for `bill_no`, the number under which a product is billed. Pages can't write it. If a kit is billed under its `part_short`, it loses this
-- number when `part_short` changes, or when the product is no kit any more.
create or replace function private.keep_bill_no() returns trigger language plpgsql as $$
begin
  if private.from_page() then new.bill_no := old.bill_no; end if;
  if old.is_kit and old.bill_no = old.part_short and (new.part_short, new.is_kit) is distinct from (old.part_short, old.is_kit) then
    new.bill_no := null;
  end if;
  return new;
end $$;
