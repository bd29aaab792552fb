-- Writes what a call still has to bill onto its paper that is the rep's own, but for `beside`, and settles the call. Answers null for a call
-- without paper, else
--   docs     of each document its `changes` and `prices`, null where it was left as it is, and what it `says` of parts that are billed too often
--   gone     documents on which nothing was left
--   several  kinds of which more than one document is still open, so that nobody can tell which is meant
--   missing  what is ordered and stands on no paper
--   unasked  special orders that nobody has asked for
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
    -- What a delivery leaves is the rep's own.
    for doc in select * from rn_invoices where id = any (free || rest) order by id = any (rest), created_at, id loop
      changes := private.take_over(doc, case when doc.id = any (rest) then array(select o from private.order_of(call, array[doc.id]) o) else wanted end);
      written := jsonb_build_object(doc.id, changes) || written;
      -- One that came without lines still waits for them, but for one that was made just now beside a delivery, which brings all of it.
      if (changes -> 'changes' <> '[]' or doc.id = any (rest) and doc.document_no = doc.id::text)
        and not exists (select from rn_invoice_lines where invoice_id = doc.id) then
        perform private.withdraw_paper(doc);
        gone := gone || jsonb_build_object('id', doc.id, 'kind', doc.kind, 'document_no', doc.document_no);
      end if;
    end loop;
    -- Where one went, what was made a second time by consent counts from now on.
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
