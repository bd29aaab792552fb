-- New agreements and receipts for machines are unsigned: `rn_equipment_sign` signs them.
create or replace function private.guard_new_paper() returns trigger language plpgsql as $$
begin
  perform private.check(new.signature is null and not new.signed_on_paper and new.signed_at is null and new.status <> 'signed',
    'Nobody has signed this document yet.');
  new.signature_cleared_at := null; new.signature_cleared_by := null; new.signature_clears := 0;
  if tg_table_name = 'rn_equipment_returns' then new.undone := '[]'; end if;
  return new;
end $$;
