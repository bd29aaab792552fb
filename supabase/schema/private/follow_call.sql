-- Writes what a call orders onto those of its documents that can still change, except for those in `beside`, and settles the call
-- (`private.settle_call`). Answers null for a call without paper, otherwise
--   docs     all of the call's documents, each with its `changes` and `prices` as `private.take_over` answers them, or null if it was left as it is.
--            `says`: for a document that can't change any more, the parts of which the call's paper bills more than is ordered
--   gone     documents that were withdrawn, because no lines were left on them
--   several  kinds of which more than one document can still change. Nobody can tell which of them is meant, so none was changed
--   missing  what is ordered but on no document
--   unasked  special orders that nobody has requested yet
--   refused  why nothing was written
create or replace function private.follow_call(call uuid, beside uuid[] default '{}') returns jsonb
language plpgsql set plan_cache_mode = force_generic_plan as $$
declare
  own uuid[];
  free uuid[];
  rest uuid[];
  several text[];
  wanted private.call_line[];
  doc rn_invoices;
  changes jsonb;
  written jsonb := '{}';
  gone jsonb := '[]';
  before jsonb;
begin
  perform private.withdraw_requests(call);
  if not exists (select from rn_invoices where visit_id = call and status <> 'void') then
    perform private.settle_call(call);
    return null;
  end if;
  loop
    before := gone;
    select coalesce(array_agg(id), '{}'), coalesce(array_agg(id) filter (where n = 1 and not is_rest), '{}'),
      coalesce(array_agg(id) filter (where n = 1 and is_rest), '{}'), coalesce(array_agg(distinct kind) filter (where n > 1), '{}')
    into own, free, rest, several
    from (
      select id, kind, count(*) over (partition by kind, coalesce(product_kind, 'product'), status = 'ordered') as n,
        status <> 'ordered' and bool_or(status = 'ordered') over (partition by kind, coalesce(product_kind, 'product')) as is_rest
      from rn_invoices i where visit_id = call and id <> all (beside) and private.state_of_lines(id) = 'open' and not private.is_again(i)) o;
    wanted := array(select o from private.order_of(call, free) o);
    -- The rep's own document beside a delivery (`rest`) comes last: it bills what the delivery leaves.
    for doc in select * from rn_invoices where id = any (free || rest) order by id = any (rest), created_at, id loop
      changes := private.take_over(doc, case when doc.id = any (rest) then array(select o from private.order_of(call, array[doc.id]) o) else wanted end);
      written := jsonb_build_object(doc.id, changes) || written;
      -- A document without lines is withdrawn if its lines were taken off just now, or if it was made just now and the delivery beside it bills
      -- everything. Any other one still waits for its lines, because older pages send them in a request of their own.
      if (changes -> 'changes' <> '[]' or doc.id = any (rest) and doc.document_no = doc.id::text)
        and not exists (select from rn_invoice_lines where invoice_id = doc.id) then
        perform private.withdraw_paper(doc);
        gone := gone || jsonb_build_object('id', doc.id, 'kind', doc.kind, 'document_no', doc.document_no);
      end if;
    end loop;
    -- A document of a second set counts once the older document of its kind is gone (`private.is_again`). So if one has gone, all are written again.
    exit when gone = before;
  end loop;
  perform private.settle_call(call);
  return (
    with asked as (
      select private.part_of(product_id, part_no, distributor_id) as part, ordered < 0 as back, sum(abs(ordered)) as qty
      from rn_visit_lines where visit_id = call and ordered <> 0 group by 1, 2
    ), billed as (
      select document, part, back, min(part_no) as part_no, min(sort) as sort, sum(qty) as qty, sum(sum(qty)) over (partition by part, back) as total
      from private.billed_on(call, '{}') group by document, part, back
    ), told as (
      select document, jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', trim_scale(b.qty)) order by sort) as says
      from billed b left join asked a using (part, back) where total > coalesce(a.qty, 0) and document <> all (own) group by document
    )
    select jsonb_build_object(
      'docs', coalesce((
        select jsonb_agg(jsonb_build_object('id', id, 'kind', kind, 'status', status, 'document_no', document_no,
            'signed_at', signed_at, 'pulled_at', pulled_at,
            'lines', (select count(*) from rn_invoice_lines where invoice_id = i.id),
            'changes', written -> id::text -> 'changes', 'prices', written -> id::text -> 'prices', 'says', coalesce(says, '[]'))
          order by created_at, id)
        from rn_invoices i left join told on document = id where visit_id = call and status <> 'void'), '[]'),
      'gone', gone,
      'several', to_jsonb(several),
      'missing', (
        select coalesce(jsonb_agg(trim_scale(abs(qty)) || ' × ' || ordered_as), '[]') from unnest(wanted) w
        where w.kind <> 'request' and w.kind <> all (several) and not exists (
          select from rn_invoices where id = any (free) and (kind, coalesce(product_kind, 'product')) = (w.kind, w.product_kind))),
      'unasked', (select coalesce(jsonb_agg(trim_scale(qty) || ' × ' || ordered_as), '[]') from unnest(wanted) where kind = 'request')));
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  perform private.settle_call(call);
  return '{"docs": [], "gone": [], "several": [], "missing": [], "unasked": []}' || jsonb_build_object('refused', sqlerrm);
end $$;
