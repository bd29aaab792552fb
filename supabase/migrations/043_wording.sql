-- As before; and the refusal tells who can set the wording, because reps read it, too.
create or replace function private.raise_agreement(store uuid, asked jsonb) returns void language plpgsql as $$
declare
  party constant jsonb := private.party(store);
  state constant text := party ->> 'bill_to_state';
  wording rn_equipment_terms;
begin
  select * into wording from rn_equipment_terms where distributor_id = private.my_distributor() and jurisdiction = state and active;
  perform private.check(wording.id is not null, format('No %s agreement wording yet. A distributor admin sets it on Home, under Equipment.', state));
  perform private.write_rows('rn_equipment_agreements', jsonb_build_array(party || asked || jsonb_build_object(
    'jurisdiction', state, 'terms_id', wording.id, 'terms_title', wording.title, 'terms_body', wording.body)));
end $$;
