-- Whether a change of a delivery is one that drivers and warehouse people may make: they pull it, have it signed, and complete it. `was` and
-- `wanted`: the document before and after the change.
create or replace function private.only_delivers(was rn_invoices, wanted rn_invoices) returns boolean language plpgsql as $$
begin
  if private.may('deliver') then
    was.customer_po := wanted.customer_po; was.printed_at := wanted.printed_at;
    if wanted.signature is not null or wanted.signed_on_paper then
      was.signature := wanted.signature; was.signed_on_paper := wanted.signed_on_paper; was.signed_at := wanted.signed_at;
      was.received_by := wanted.received_by; was.paid_by := wanted.paid_by; was.ink_id := wanted.ink_id;
    end if;
    if wanted.status = 'signed' then
      was.status := wanted.status; was.delivered_at := wanted.delivered_at; was.delivered_by := wanted.delivered_by;
      was.doc_date := wanted.doc_date; was.week_ending := wanted.week_ending;
    end if;
  end if;
  if private.may('pull_orders') then
    was.pulled_by := wanted.pulled_by; was.pulled_lines := wanted.pulled_lines;
    was.warehouse_confirmed_at := wanted.warehouse_confirmed_at; was.rides_on := wanted.rides_on;
  end if;
  return was is not distinct from wanted;
end $$;
