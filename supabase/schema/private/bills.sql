-- Whether a document bills just these goods at these prices. How its lines are split or spelled doesn't matter.
create or replace function private.bills(document uuid, lines jsonb) returns boolean language plpgsql as $$
begin
  return not exists (
    select from (
      select qty, l as line from rn_invoice_lines l where invoice_id = document
      union all select -qty, l from jsonb_populate_recordset(null::rn_invoice_lines, lines) l) both_say
    group by private.part_of((select id from rn_products where id = (line).product_id), (line).part_no, private.my_distributor()),
      (line).unit_price, (line).unit_incentive
    having sum(qty) <> 0);
end $$;
