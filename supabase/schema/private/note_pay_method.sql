-- Notes on a document how its store pays when its signature arrives. A signature that is cleared takes the note along.
create or replace function private.note_pay_method() returns trigger language plpgsql as $$
begin
  new.signed_pay_method := case when new.signature is not null or new.signed_on_paper then
    case when old.signature is not null or old.signed_on_paper then old.signed_pay_method else private.pay_method_of(new.account_id) end end;
  return new;
end $$;
