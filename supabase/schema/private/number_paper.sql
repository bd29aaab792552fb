-- Numbers the documents that were made, at the very end and in their order: so others wait for a number and not for all of this press. Until then
-- a document has its id in the number's place, and so has the answer.
create or replace function private.number_paper(answer jsonb) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  doc record;
  number text;
  written text := answer;
begin
  -- What else was left for the end of the transaction.
  set constraints all immediate;
  for doc in
    select id, distributor_id
    from rows from (jsonb_to_recordset(answer -> 'docs') as (id uuid)) with ordinality made (id, nth) join rn_invoices using (id)
    where document_no = id::text order by nth
  loop
    perform private.await_number(doc.distributor_id);
    number := private.next_number(doc.distributor_id);
    update rn_invoices set document_no = number where id = doc.id;
    written := replace(written, format('"document_no": "%s"', doc.id), '"document_no": ' || to_json(number));
  end loop;
  return written;
end $$;
