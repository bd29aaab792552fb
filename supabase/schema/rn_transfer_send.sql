-- Sends goods to another van, whose rep then has to sign for them. `p_lines`: rows as for `rn_count_post`, but with the quantity to send as
-- `counted`. Answers the transfer. If an earlier press has sent it already, that one counts, and nothing is written.
-- If the van holds less than is to be sent, nothing is written either, and the answer has only `hand`: what the van holds now.
create or replace function rn_transfer_send(p_id uuid, p_from uuid, p_to uuid, p_day date, p_lines jsonb) returns jsonb
language plpgsql as $$
begin
  perform private.hold();
  perform private.check((select bool_and(counted > 0) from jsonb_to_recordset(p_lines) l (counted numeric)), 'Nothing is marked to go.');
  -- Takes only the lock of `private.lock_van`, and not the van's row as `private.hold_location` does. The transfer refers to the rows of both vans,
  -- so two vans that send to each other would each wait for the other.
  perform private.lock_van(p_from);
  if not exists (select from rn_stock_docs where id = p_id) then
    if exists (select from private.counted_rows(p_from, null, p_lines) where counted > held) then
      return jsonb_build_object('hand', private.on_hand(p_from));
    end if;
    insert into rn_stock_docs (id, distributor_id, location_id, counterparty_location_id, kind, status, doc_date, notes)
    select p_id, private.my_distributor(), p_from, p_to, 'transfer', 'draft', p_day,
           format('%s line%s, %s units to %s', count(*), case when count(*) <> 1 then 's' end, trim_scale(round(sum(counted), 3)),
                  (select name from rn_stock_locations where id = p_to))
    from jsonb_to_recordset(p_lines) l (counted numeric)
    on conflict (id) do nothing;
    if found then
      insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort)
      select private.my_distributor(), p_id, p.id, l.part_no, l.counted, l.nth - 1
      from rows from (jsonb_to_recordset(p_lines) as (part_no text, counted numeric)) with ordinality l (part_no, counted, nth)
      left join private.product_of(l.part_no) p on true;
      update rn_stock_docs set sent_at = now() where id = p_id;
    end if;
  end if;
  return rn_transfer(p_id);
end $$;
