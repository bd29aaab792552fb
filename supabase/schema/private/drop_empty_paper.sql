-- Trigger that deletes the unsigned agreements and receipts of a store that was deleted, if they have no machines. No foreign key can do that,
-- because signed ones outlive the store.
create or replace function private.drop_empty_paper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from rn_equipment_agreements p where account_id = old.id and signature is null and not signed_on_paper
    and not exists (select from rn_account_equipment where agreement_id = p.id);
  delete from rn_equipment_returns p where account_id = old.id and signature is null and not signed_on_paper
    and not exists (select from rn_account_equipment where return_id = p.id);
  return null;
end $$;
