-- Adds up the lines of each document that was written to. The rows with the sums are locked first, by a statement of their own. Otherwise a sum could
-- miss lines that somebody else has just written on the same document.
create or replace function private.add_up() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  documents uuid[] := array(select invoice_id from written);
begin
  if tg_op = 'UPDATE' then documents := documents || array(select invoice_id from was); end if;
  perform from rn_invoice_totals where invoice_id = any (documents) order by invoice_id for update;
  update rn_invoice_totals t set (amount, net_amount, incentive_amount, qty, lines, unpriced) = (
    select sum(amount), sum(net_amount), sum(incentive_amount), sum(qty), count(*), count(*) filter (where unit_price is null)
    from rn_invoice_lines where invoice_id = t.invoice_id)
  where invoice_id = any (documents);
  return null;
end $$;
