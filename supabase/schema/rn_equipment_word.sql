-- Puts a state's wording in force in place of the one that was seen (null for the first): in between no agreement could be raised there.
-- Answers false when another has come into force since; nothing was written then.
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
