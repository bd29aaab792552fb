-- What a signature is given for: the addressee, and the lines with their prices.
create or replace function private.signed_for(document rn_invoices) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return md5(jsonb_build_array(
    document.account_id, document.kind, document.customer_no, document.tax_amount,
    document.bill_to_name, document.bill_to_address, document.bill_to_city, document.bill_to_state, document.bill_to_postal_code,
    document.ship_to_name, document.ship_to_address, document.ship_to_city, document.ship_to_state, document.ship_to_postal_code,
    (select jsonb_agg(l order by l) from (
      select jsonb_build_array(part_no, description, qty, unit, unit_price, unit_incentive) as l
      from rn_invoice_lines where invoice_id = document.id) lines))::text);
end $$;
