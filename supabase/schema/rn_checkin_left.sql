-- Only for pages that were opened on 1.0.0 and not loaded again since. Answers what stores that have left a territory have on that territory's
-- sheets. Whatever days are asked for, nothing of other territories' sheets is in the answer.
create or replace function rn_checkin_left(p_territory uuid, p_from date, p_to date, p_since date, p_end date) returns json
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(p_territory = any (private.worked_territories()), 'This territory''s sheet is not yours to read.');
  return private.shown(private.checkin_period(p_from, p_to, p_since, p_end, p_territory, array(
    select account_id from private.left_since(p_from) l join accounts on id = account_id
    where l.territory_id = p_territory and accounts.territory_id is distinct from p_territory))::jsonb, false)
    || jsonb_build_object('left', (select coalesce(jsonb_agg(l order by until), '[]') from private.left_since(p_from) l));
end $$;
