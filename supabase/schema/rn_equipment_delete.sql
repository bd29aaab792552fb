-- Deletes a machine that was never at the store. `rn_equipment` explains the answer.
-- First, the stock location that the machine came from gets it back: without the machine's row, nobody could tell which movement was its own. The
-- stock document for that has the machine's id, so the answer is the same if the request is sent again. If a machine with this id was deleted before
-- and added again, the document gets a new id.
create or replace function rn_equipment_delete(p_account uuid, p_machine uuid) returns jsonb language plpgsql as $$
declare
  net numeric;
  origin uuid;
begin
  perform private.hold_machines(p_account);
  if exists (select from rn_account_equipment where id = p_machine and removed_on is not null) then
    return rn_equipment(p_account) || jsonb_build_object('changed', array[p_machine], 'stock', '[]'::jsonb);
  end if;
  select sum(qty), (array_agg(location_id order by created_at, id) filter (where qty < 0))[1] into net, origin
  from rn_stock_moves where equipment_id = p_machine;
  if net < 0 then
    begin
      perform private.move_machines('delete', private.store_name(p_account), array[p_machine], origin,
        document => case when exists (select from rn_stock_docs where id = p_machine) then gen_random_uuid() else p_machine end);
    exception when others then
      if not private.is_refusal(sqlstate) then raise; end if;
      -- By `detail`, the page says that the stock could not be put back.
      raise exception using errcode = sqlstate, message = sqlerrm, detail = 'stock';
    end;
  end if;
  delete from rn_account_equipment where id = p_machine;
  -- If nothing was deleted, an earlier try may have deleted the machine: then its movements no longer name it, and `net` is null. If they still do,
  -- the row rules have kept this login from deleting it.
  perform private.check(found or coalesce(net, 0) >= 0, 'This login may not delete this machine.');
  return rn_equipment(p_account) || jsonb_build_object('changed', '{}'::uuid[], 'stock', (
    select coalesce(jsonb_agg(jsonb_build_object('kind', l.kind, 'name', l.name)), '[]')
    from rn_stock_docs d join rn_stock_locations l on l.id = d.location_id where d.id = p_machine));
end $$;
