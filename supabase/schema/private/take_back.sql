-- Takes signatures off a call's documents, with the payments that were made with them. They were cleared on a device, but had landed before that, and
-- the answer was lost. Once the goods have been handed over, the signature and its payment stay.
-- `docs`: as `rn_paper_land` takes them. Their `cleared` names the signatures and payments.
create or replace function private.take_back(call uuid, docs jsonb) returns void language plpgsql as $$
declare
  taken jsonb := jsonb_path_query_array(docs, '$[*].cleared[*]');
begin
  update rn_invoices set signature = null, signed_on_paper = false
  where visit_id = call and delivered_at is null and status <> 'void'
    and ink_id in (select t.ink_id from jsonb_to_recordset(taken) t (ink_id uuid));
  perform private.restate(p.id, null)
  from jsonb_to_recordset(taken) t (payment_id uuid) join rn_payments p on p.id = payment_id join rn_invoices i on i.id = invoice_id
  where i.delivered_at is null and i.signed_at is null and not private.is_booked(p);
end $$;
