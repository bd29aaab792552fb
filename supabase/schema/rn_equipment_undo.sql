-- A machine did not come back after all: what its return brought onto a van is taken off again, and a receipt that has not gone out lists it no
-- more. `p_seen` is the day on which it was said to have come. Placed and returned comes to nothing, so the last movement tells, and not their sum.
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
