-- Takes machines back from a store, each onto the van of the territory that lent it. `rn_equipment` explains the answer.
--   p_machines  their `id`, and on a receipt how each one came back
--   p_receipt   the id of the receipt; null if none is made
create or replace function rn_equipment_collect(p_account uuid, p_machines jsonb, p_on date, p_receipt uuid default null) returns jsonb language plpgsql as $$
declare
  machines constant uuid[] := array(select (m ->> 'id')::uuid from jsonb_array_elements(p_machines) m);
  changed uuid[] := '{}';
  leaving uuid[];
  written integer;
  van record;
  early rn_account_equipment;
begin
  perform private.hold_machines(p_account);
  if not exists (select from rn_equipment_returns where id = p_receipt) then
    changed := array(select id from unnest(machines) asked (id) where not exists (
      select from rn_account_equipment e
      where e.id = asked.id and account_id = p_account and ownership = 'loaned' and (removed_on is null or removed_on = p_on and p_receipt is null)));
    if changed <> '{}' then return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', '[]'::jsonb); end if;

    -- If a machine's `placed_on` is still to come, it was mistyped, and mustn't keep the machine from coming back.
    select * into early from rn_account_equipment where id = any (machines) and placed_on > p_on and placed_on <= current_date limit 1;
    perform private.check(early.id is null, format('%s went out on %s, so it can''t have come back before.', early.part_no, early.placed_on));
    leaving := array(
      select id from unnest(machines) with ordinality m (id, nth) join rn_account_equipment using (id) where removed_on is null order by nth);
    if p_receipt is null then
      update rn_account_equipment set removed_on = p_on, updated_at = now() where id = any (leaving);
      get diagnostics written = row_count;
    else
      perform private.write_rows('rn_equipment_returns', jsonb_build_array(private.party(p_account) || jsonb_build_object(
        'id', p_receipt, 'return_date', p_on, 'collected_by', auth.uid(), 'created_by', auth.uid())));
      update rn_account_equipment e
      set removed_on = p_on, return_id = p_receipt, returned_condition = m.returned_condition, fittings_complete = m.fittings_complete,
        fittings_missing = m.fittings_missing, removed_note = m.removed_note, updated_at = now()
      from jsonb_populate_recordset(null::rn_account_equipment, p_machines) m where e.id = m.id;
      get diagnostics written = row_count;
    end if;
    -- Row rules may have kept some machines from being marked as returned. Those must not be booked onto a van.
    perform private.check(written = cardinality(leaving), 'This login may not take these machines back.');
    for van in
      select l.id, array_agg(e.id order by array_position(leaving, e.id)) as machines
      from rn_account_equipment e
      join rn_stock_locations l on l.kind = 'territory' and l.active
        and l.territory_id = coalesce(e.territory_id, (select territory_id from accounts where id = p_account))
      where e.id = any (leaving) group by l.id order by l.id
    loop
      perform private.move_machines('collect', private.store_name(p_account), van.machines, van.id, p_on);
    end loop;
  end if;
  return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', private.moved_at(machines, 'Returned from '));
end $$;
