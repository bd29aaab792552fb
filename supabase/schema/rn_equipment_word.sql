-- Replaces the wording of a state's loan agreements by a new one, in one step: without a wording, no agreement could be made there. `p_seen`: the id
-- of the wording that the person saw in force; null if there was none. Answers false, and writes nothing, if another one is in force by now.
create or replace function rn_equipment_word(p_wording jsonb, p_seen uuid) returns boolean language plpgsql as $$
declare
  wording constant rn_equipment_terms := jsonb_populate_record(null::rn_equipment_terms, p_wording);
  standing uuid;
begin
  perform pg_advisory_xact_lock(hashtextextended('wording ' || private.my_distributor(), 0));
  if exists (select from rn_equipment_terms where id = wording.id) then return true; end if;
  select id into standing from rn_equipment_terms
  where distributor_id = private.my_distributor() and jurisdiction = upper(btrim(wording.jurisdiction)) and active for update;
  if standing is distinct from p_seen then return false; end if;
  update rn_equipment_terms set active = false, updated_at = now() where id = standing;
  insert into rn_equipment_terms (id, distributor_id, jurisdiction, code, title, body)
  values (wording.id, private.my_distributor(), wording.jurisdiction, wording.code, wording.title, wording.body);
  return true;
end $$;
