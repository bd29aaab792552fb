-- Undoes a machine's return: it is at the store after all. If the return brought it onto a van, it is taken off there. A receipt that is neither
-- signed nor printed no longer lists it. `p_seen`: the day of the return that the person saw. `rn_equipment` explains the answer.
-- Whether the machine is on a van shows in its last movement. The sum of its movements can't tell: lending and returning it come to 0.
create or replace function rn_equipment_undo(p_account uuid, p_machine uuid, p_seen date) returns jsonb language plpgsql as $$
declare
  last rn_stock_moves;
begin
  perform private.hold_machines(p_account);
  update rn_account_equipment set removed_on = null, return_id = case when private.gone_out(return_id) is not null then return_id end, updated_at = now()
  where id = p_machine and removed_on = p_seen;
  if found then
    select * into last from rn_stock_moves where equipment_id = p_machine order by created_at desc, id desc limit 1;
    if last.qty > 0 then
      perform private.move_machines('undo', private.store_name(p_account), array[p_machine], last.location_id);
    end if;
  end if;
  return rn_equipment(p_account) || jsonb_build_object(
    'changed', array(select p_machine where not exists (select from rn_account_equipment where id = p_machine and removed_on is null)),
    'stock', private.moved_at(array[p_machine], 'Return undone at '));
end $$;
