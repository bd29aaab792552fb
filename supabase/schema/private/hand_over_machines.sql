-- Once a document is signed, the machines that it sells are the store's own: each gets a row in `rn_account_equipment`. If the document is signed
-- again later, no more rows are written. If it is voided, its rows are deleted. Machines that are written off to a throw-away account get none.
create or replace function private.hand_over_machines() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  most numeric;
begin
  if new.status = 'void' then
    delete from rn_account_equipment where invoice_id = new.id;
    return null;
  end if;
  if exists (select from rn_account_settings where account_id = new.account_id and internal_kind is not null) then return null; end if;
  -- A mistyped quantity would keep everybody waiting while millions of machines are written. It is refused before any goods change hands.
  select max(floor(l.qty)) into most
  from rn_invoice_lines l join rn_products p on p.id = l.product_id and p.kind = 'equipment' where l.invoice_id = new.id;
  perform private.check(coalesce(most <= 500, true), most || ' machines on one line? Check the quantity.');
  if new.status = 'signed' and not exists (select from rn_account_equipment where invoice_id = new.id) then
    insert into rn_account_equipment (distributor_id, account_id, part_no, product_id, description, serial_no, placed_on, sold_on, sold_price,
                                      ownership, source, invoice_id)
    select new.distributor_id, new.account_id, l.part_no, l.product_id, l.description, nullif(btrim(l.serials[nth]), ''), new.doc_date, new.doc_date,
           l.unit_price + coalesce(l.unit_incentive, 0), 'owned', 'sale', new.id
    from rn_invoice_lines l
    join rn_products p on p.id = l.product_id and p.kind = 'equipment',
    generate_series(1, floor(l.qty)::integer) nth
    where l.invoice_id = new.id;
  end if;
  return null;
end $$;
