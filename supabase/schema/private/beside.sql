-- Ink stands for the lines that it was given for. Its paper may have landed unheard, and be void by now or say something else for good: then it lands
-- beside that, under the same new ids however often it is sent. What is at a store out of reach doesn't show, and is there all the same.
create or replace function private.beside(asked jsonb) returns jsonb language plpgsql as $$
declare
  paper uuid := (asked -> 'head' ->> 'id')::uuid;
begin
  while asked -> 'ink' <> 'null' and not private.was_cleared(paper, asked -> 'ink') and (
    -- It has landed beside this one, which may be open again by now.
    private.store_of(md5(paper::text)::uuid) is not null or
    private.store_of(paper) <> private.this_store() or exists (
      select from rn_invoices where id = paper and (ink_id = (asked -> 'ink' ->> 'ink_id')::uuid) is not true
        and (status = 'void'
          -- A driver brings it from the building, or has done so; these goods have been handed over here. What is then left for him follows by itself.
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
