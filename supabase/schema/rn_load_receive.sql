-- Receives a load. Answers null if the load is not there any more.
--   p_lines    what the person has counted: `id`, `part_no`, `asked` and `received` of each line
--   p_seen     the load's lines as the person has seen them, as in `rn_stock_docs.seen`
-- If somebody has added or corrected lines since, nothing is written, and these lines are answered as `changed`. Else the load is on the van, and
-- this answers
--   otherwise  the parts of which the van has received another quantity than was counted here, if the load had been received before
--   mine       whether this login has received the load
--   hand       what the van holds now
create or replace function rn_load_receive(p_load uuid, p_lines jsonb, p_seen jsonb) returns jsonb
language plpgsql as $$
declare
  load rn_stock_docs;
  changed jsonb;
begin
  perform private.hold();
  -- Waits while somebody adds to the load, signs it or receives it.
  select * into load from rn_stock_docs where id = p_load and kind = 'load' for no key update;
  if not found then return null; end if;

  if load.status = 'draft' and not private.has_moved(load.id) then
    select jsonb_agg(l order by sort, id) into changed from private.unseen_lines(load.id, p_seen) l;
    if changed is not null then return jsonb_build_object('changed', changed); end if;

    update rn_stock_doc_lines l
    set qty_received = coalesce((select received from jsonb_to_recordset(p_lines) c (id uuid, received numeric) where c.id = l.id), 0)
    where stock_doc_id = load.id;
    insert into rn_stock_doc_lines (id, distributor_id, stock_doc_id, product_id, part_no, qty_requested, qty_received, sort, added_at)
    select c.id, load.distributor_id, load.id, p.id, c.part_no, case when load.verified_by is null then c.asked else 0 end, c.received,
           (select coalesce(max(sort), -1) from rn_stock_doc_lines where stock_doc_id = load.id) + row_number() over (), now()
    from jsonb_to_recordset(p_lines) c (id uuid, part_no text, asked numeric, received numeric)
    left join private.product_of(c.part_no, load.distributor_id) p on true
    where c.received > 0 and not exists (select from rn_stock_doc_lines where id = c.id);
  end if;
  if load.status = 'draft' then
    -- With this, a trigger books the goods onto the van (`private.post_load`).
    update rn_stock_docs set status = 'posted' where id = load.id;
    perform private.check(found, 'This load can no longer be changed.');
  end if;

  return (
    select jsonb_build_object(
      'otherwise', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'counted', counted, 'taken', taken)) filter (where counted <> taken), '[]'),
      'mine', load.status = 'draft' or exists (select from rn_stock_moves where stock_doc_id = load.id and location_id = load.location_id and created_by = auth.uid()),
      'hand', private.on_hand(load.location_id))
    from (
      select coalesce(l.part_no, c.part_no) as part_no, coalesce(round(c.received, 3), 0) as counted, coalesce(l.qty_received, 0) as taken
      from jsonb_to_recordset(p_lines) c (id uuid, part_no text, received numeric)
      full join (select * from rn_stock_doc_lines where stock_doc_id = load.id) l on l.id = c.id
    ) line);
end $$;
