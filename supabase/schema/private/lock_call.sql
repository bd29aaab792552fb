-- Whoever saves a call, raises or signs its paper does so one at a time, also while it is not on file yet. Its paper comes before the call itself,
-- as single requests take them: else one would wait for the other.
create or replace function private.lock_call(call uuid) returns void language plpgsql as $$
begin
  perform pg_advisory_xact_lock(hashtextextended(call::text, 0));
  -- A short pick has its line before it asks for the paper, and then counts on the call.
  perform from rn_invoice_lines where invoice_id in (select id from rn_invoices where visit_id = call) order by id for no key update;
  perform from rn_invoices where visit_id = call order by id for no key update;
end $$;
