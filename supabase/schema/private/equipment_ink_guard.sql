-- Trigger for agreements and receipts on machines. A signature can't be changed, only taken off as a whole, and each clearing is recorded. As long as
-- the paper is signed, nothing else on it can change, except `printed_at`. An agreement that was issued keeps its wording, its date and its party,
-- even without a signature.
create or replace function private.equipment_ink_guard() returns trigger language plpgsql as $$
declare
  was_inked constant boolean := old.signature is not null or old.signed_on_paper;
  inked constant boolean := new.signature is not null or new.signed_on_paper;
  wording constant text[] := '{jurisdiction,terms_id,terms_title,terms_body}';
  party constant text[] := '{account_id,agreement_date,customer_no,bill_to_name,bill_to_address,bill_to_city,bill_to_state,bill_to_postal_code}';
  changed text[];
begin
  if tg_table_name = 'rn_equipment_agreements' then
    new.account_name := old.account_name; new.sheet_date := old.sheet_date;
  else
    new.undone := old.undone;
  end if;
  new.signature_cleared_at := old.signature_cleared_at;
  new.signature_cleared_by := old.signature_cleared_by;
  new.signature_clears := old.signature_clears;
  changed := array(select key from jsonb_each(to_jsonb(new) - '{printed_at,updated_at}'::text[]) where value <> to_jsonb(old) -> key);

  perform private.check('account_id' <> all (changed) or not exists (select from rn_account_equipment where old.id in (agreement_id, return_id)),
    'This paper is for machines at another store.');
  if was_inked and inked then
    perform private.check(changed <@ wording, 'This document is already signed. Clear the signature first, then sign again.');
  elsif was_inked then
    new.signature_cleared_at := now();
    new.signature_cleared_by := auth.uid();
    new.signature_clears := old.signature_clears + 1;
    new.signed_at := null;
    -- The signer's name and title stay. They are filled in when the paper is signed again.
    new.signed_name := old.signed_name;
    new.signed_title := old.signed_title;
    new.status := case when old.status in ('draft', 'signed') then 'issued' else old.status end;
    perform private.clear_ink(old.id, old.signature, old.signed_at, private.machines_on(old.id));
  elsif inked then
    perform private.check(not private.is_borrowed_ink(new.id, new.signature, new.signed_at, private.machines_on(new.id)),
      'This signature was given for other machines. It has to be signed again.');
  else
    perform private.check(new.status <> 'signed' and new.signed_at is null, 'Nobody has signed this document yet.');
  end if;
  if tg_table_name = 'rn_equipment_agreements' and (old.status <> 'draft' or was_inked) then
    perform private.check((new.status <> 'draft' or old.status = 'draft') and not changed && (wording || party),
      'This agreement has been issued: its wording and its party can no longer change.');
  end if;
  return new;
end $$;
