-- How a document was to be paid when the store signed for it. Without this, earlier invoices would be printed by the terms that the store has today.

alter table rn_invoices add signed_pay_method text check (signed_pay_method in ('net30', 'check', 'cash', 'card'));
call private.guard_figures('rn_invoices');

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
