-- Answers a document from a device (`head`, `lines`, `ink`) as it is to be saved. A signature stays with the lines that it was given for. If the
-- document has landed before, and by now is void, at another store, or has other lines that can't change any more, the signed one gets new ids and
-- becomes a document of its own. The new ids are made from the old ones, so they are the same each time it is sent.
-- `private.store_of` also finds documents at stores that the caller may not read.
create or replace function private.beside(asked jsonb) returns jsonb language plpgsql as $$
declare
  paper uuid := (asked -> 'head' ->> 'id')::uuid;
begin
  while asked -> 'ink' <> 'null' and not private.was_cleared(paper, asked -> 'ink') and (
    -- The signed document has landed under its new id before, and stays there, even if the document with the old id can be changed again by now.
    private.store_of(md5(paper::text)::uuid) is not null or
    private.store_of(paper) <> private.this_store() or exists (
      select from rn_invoices where id = paper and (ink_id = (asked -> 'ink' ->> 'ink_id')::uuid) is not true
        and (status = 'void'
          -- The document with the old id is a driver's delivery by now, but these goods were handed over by the rep. `private.follow_call` then takes
          -- them off the delivery, if that can still change.
          or ordered_at is not null and asked #>> '{head, status}' is distinct from 'ordered'
          or private.state_of_lines(id) <> 'open' and not private.bills(id, asked -> 'lines'))))
  loop
    paper := md5(paper::text);
    asked := jsonb_set(asked, '{head, id}', to_jsonb(paper)) || jsonb_build_object('lines', (
      select coalesce(jsonb_agg(l || jsonb_build_object('id', md5(l ->> 'id')::uuid, 'invoice_id', paper) order by nth), '[]')
      from jsonb_array_elements(asked -> 'lines') with ordinality a (l, nth)));
  end loop;
  return asked;
end $$;
