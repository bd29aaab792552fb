-- Lets only one transaction at a time save a call, or make or sign its paper. The first lock also holds for a call that is not on file yet. Then the
-- lines and documents of the call are locked. Its own row is locked only later, by the functions that write it (`private.save_call`,
-- `private.settle_call`). A request that changes a single line or document takes the same order. In another one, two requests could wait for each
-- other.
create or replace function private.lock_call(call uuid) returns void language plpgsql as $$
begin
  perform pg_advisory_xact_lock(hashtextextended(call::text, 0));
  -- Lines come first: when a line is picked short, it is locked before its document, and the call after both.
  perform from rn_invoice_lines where invoice_id in (select id from rn_invoices where visit_id = call) order by id for no key update;
  perform from rn_invoices where visit_id = call order by id for no key update;
end $$;
