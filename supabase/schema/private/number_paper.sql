-- Gives new documents their numbers, in their order, and answers `answer` with these numbers. Until then, a document has its id in place of a number.
-- This is the last step of a request: numbers have no gaps, so everybody else who needs one has to wait until this transaction ends.
create or replace function private.number_paper(answer jsonb) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  doc record;
  number text;
  written text := answer;
begin
  -- Adds up now what was left for the end of the transaction (`private.due_sums`), so that others don't wait for that, too.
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
