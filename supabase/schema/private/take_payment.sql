-- Records what a store has handed over for a document (`paid`). Answers null, or the amount of a payment that the document had already and that stays
-- in its place. After the handover of the goods, a payment can still be corrected while its week is open, but not be taken back.
-- `was_held`: the document was signed without signal. Then nobody could know what somebody else had taken for the same document, so both payments
-- count.
-- `anew`: the signature replaces one that was on file. Then the payment can also be taken back.
create or replace function private.take_payment(document rn_invoices, paid rn_payments, was_held boolean, anew boolean) returns numeric language plpgsql as $$
declare
  stands rn_payments;
begin
  select * into stands from rn_payments p
  where id = paid.id or invoice_id = document.id and case when was_held
    then moved_from is null and received_by = coalesce(paid.received_by, auth.uid()) else not private.is_booked(p) end
  order by id = paid.id desc, created_at limit 1;
  if stands.id is null then
    insert into rn_payments (id, distributor_id, account_id, territory_id, invoice_id, method, amount, reference, notes, received_on, week_ending,
                             received_by)
    select paid.id, document.distributor_id, document.account_id, coalesce(paid.territory_id, document.territory_id), document.id, paid.method,
           paid.amount, paid.reference, paid.notes, paid.received_on, paid.week_ending, coalesce(paid.received_by, auth.uid())
    where paid.amount is not null;
  elsif document.status = 'void' or document.signature is not null or document.signed_on_paper
    or stands.invoice_id is distinct from document.id or stands.moved_from is not null then
    -- This payment was recorded before, with its signature. It may belong to another document by now.
    return null;
  elsif was_held and private.is_turned_in(stands) and not private.is_admin() then
    return null;
  elsif not was_held and stands.id <> paid.id
    or document.delivered_at is not null and not anew and (paid.amount is null or private.is_turned_in(stands) and not private.is_admin())
    or (stands.method, stands.amount, stands.reference) is not distinct from (paid.method, paid.amount, paid.reference) then
    return stands.amount;
  else
    perform private.restate(stands.id, paid);
  end if;
  return null;
end $$;
