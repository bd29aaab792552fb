-- Puts machines at a store: on loan, or the shop's own. `rn_equipment` explains the answer.
--   p_machines   `id`, `part_no`, and whatever is known of each
--   p_from       the location whose stock they leave; null for those that were there already
--   p_agreement  `id` and `agreement_date` of the agreement that they go out on; null for none
--   p_joining    machines that are on loan there without an agreement, and go onto this one
create or replace function rn_equipment_place(p_account uuid, p_machines jsonb, p_from uuid default null, p_agreement jsonb default null,
  p_joining uuid[] default '{}')
returns jsonb language plpgsql as $$
declare
  paper constant uuid := p_agreement ->> 'id';
  machines constant uuid[] := array(select (m ->> 'id')::uuid from jsonb_array_elements(p_machines) m);
  changed uuid[] := '{}';
begin
  perform private.hold_machines(p_account);
  if not exists (select from rn_equipment_agreements where id = paper)
    and not exists (select from rn_account_equipment where id = any (machines)) then
    changed := array(select id from unnest(p_joining) joining (id) where not exists (
      select from rn_account_equipment e
      where e.id = joining.id and account_id = p_account and ownership = 'loaned' and removed_on is null and agreement_id is null));
    if changed <> '{}' then return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', '[]'::jsonb); end if;

    perform private.check(not exists (select from jsonb_to_recordset(p_machines) m (placed_on date) where placed_on > current_date + 1),
      'That day is still to come.');
    if paper is not null then perform private.raise_agreement(p_account, p_agreement); end if;
    perform private.write_rows('rn_account_equipment', (
      select jsonb_agg(m || jsonb_build_object('distributor_id', private.my_distributor(), 'account_id', p_account, 'agreement_id', paper))
      from jsonb_array_elements(p_machines) m));
    update rn_account_equipment set agreement_id = paper, updated_at = now() where id = any (p_joining);
    if p_from is not null and machines <> '{}' then
      perform private.move_machines('place', private.store_name(p_account), machines, p_from,
        (select max(placed_on) from rn_account_equipment where id = any (machines)));
    end if;
  end if;
  return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', private.moved_at(machines, 'Placed at '));
end $$;
