-- No page writes `bill_no`. One that a kit took from its short spelling goes when that spelling or the kit does.
create or replace function private.keep_bill_no() returns trigger language plpgsql as $$
begin
  if private.from_page() then new.bill_no := old.bill_no; end if;
  if old.is_kit and old.bill_no = old.part_short and (new.part_short, new.is_kit) is distinct from (old.part_short, old.is_kit) then
    new.bill_no := null;
  end if;
  return new;
end $$;
