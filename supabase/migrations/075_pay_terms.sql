-- How a document was to be paid when the store signed for it. Without this, earlier invoices would be printed by the terms that the store has today.

alter table rn_invoices add signed_pay_method text check (signed_pay_method in ('net30', 'check', 'cash', 'card'));
call private.guard_figures('rn_invoices');

-- The view below is made again, because its `*` means the columns that were there when it was made.

-- Documents, each with the week on whose check-in sheet it stands (`week_ending`). Once a turned-in sheet has counted a document, it stays there as
-- signed. If it was voided since, a second row takes it off again on a later sheet: there, `times` is -1.
create or replace view rn_sheet_documents with (security_invoker = true) as
select id, distributor_id, account_id, visit_id, kind, case when off_week is null then status else 'signed' end as status, doc_date,
       sheet_week as week_ending, document_no, created_at, signed_at, signed_on_paper or off_week is not null as signed_on_paper, delivered_at,
       case when off_week is null then voided_at end as voided_at, times
from (
  select *, week_ending as sheet_week, 1 as times from rn_invoices where claim_week is null
  union all
  select *, claim_week, 1 from rn_invoices where claim_week is not null
  union all
  select *, off_week, -1 from rn_invoices where off_week > coalesce(claim_week, week_ending)) d;

-- How a store pays by its settings, whoever is signed in: drivers have paper signed, and can't read the settings. `rnPayMethodOf` says the same on the
-- pages.
create function private.pay_method_of(store uuid) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce((
    select case when pay_method <> 'net30' then pay_method
      else case upper(trim(terms)) when 'COD' then 'check' when 'CHECK' then 'check' when 'CASH' then 'cash' when 'CREDIT CARD' then 'card' end end
    from rn_account_settings where account_id = store), 'net30') $$;

-- Notes on a document how its store pays when its signature arrives. A signature that is cleared takes the note along.
create function private.note_pay_method() returns trigger language plpgsql as $$
begin
  new.signed_pay_method := case when new.signature is not null or new.signed_on_paper then
    case when old.signature is not null or old.signed_on_paper then old.signed_pay_method else private.pay_method_of(new.account_id) end end;
  return new;
end $$;
create trigger rn_invoices_20_pay_method before update of signature, signed_on_paper, signed_pay_method on rn_invoices
  for each row execute function private.note_pay_method();
