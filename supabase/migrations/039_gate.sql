-- Nobody can give a login more stores than their own login has.

drop policy strangers on role_assignments;
drop function private.could_read_through;

-- Whether the caller works all stores of a group.
create function private.works_group(id uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return not exists (select from accounts a where a.group_id = works_group.id and a.id not in (select * from private.worked_accounts()));
end $$;

-- Only somebody who works all stores of a group may give them to a login. Anybody else might know that login's password, and could then see the other
-- stores through it.
create policy strangers on role_assignments as restrictive for insert with check (private.check(
  scope_kind <> 'group' or private.works_group(scope_id),
  'This login would reach stores that yours does not. Somebody who works them all has to hand them over.'));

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
