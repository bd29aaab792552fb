-- Pages that were opened on 1.0.0 ask for it until they are loaded again. It answers what stands on the territory's sheets, whatever days it is sent.
create or replace function rn_checkin_left(p_territory uuid, p_from date, p_to date, p_since date, p_end date) returns json
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(p_territory = any (private.worked_territories()), 'This territory''s sheet is not yours to read.');
  return private.shown(private.checkin_period(p_from, p_to, p_since, p_end, p_territory, array(
    select account_id from private.left_since(p_from) l join accounts on id = account_id
    where l.territory_id = p_territory and accounts.territory_id is distinct from p_territory))::jsonb, false)
    || jsonb_build_object('left', (select coalesce(jsonb_agg(l order by until), '[]') from private.left_since(p_from) l));
end $$;
