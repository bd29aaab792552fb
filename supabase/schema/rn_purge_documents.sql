-- Deletes documents of any status, for an admin who clears test data. Their stock movements are deleted, too: otherwise the van would still lack what
-- these documents have billed.
-- `p_signed`: how many of the documents were signed when the person was asked. If there are more by now, it refuses, so that nobody deletes a
-- signature unseen. Answers how many documents it has deleted.
create or replace function rn_purge_documents(p_ids uuid[], p_signed integer default null) returns integer
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  documents uuid[];
begin
  perform private.check(private.is_admin(), 'Clearing test data is a distributor admin job.');
  documents := array (
    select id from rn_invoices where id = any (p_ids) and distributor_id = private.my_distributor() order by id for update);
  perform private.check(p_signed is null
    or p_signed >= (select count(*) from rn_invoices where id = any (documents) and status = 'signed'),
    'Somebody has signed one of these documents meanwhile.');
  delete from rn_stock_moves where invoice_id = any (documents);
  delete from rn_invoices where id = any (documents);
  return cardinality(documents);
end $$;
