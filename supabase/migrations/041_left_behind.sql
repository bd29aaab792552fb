-- What somebody who leaves a territory is still owed there.

-- Who wrote this sheet last, of the people whose own territory it is. The expenses on the sheet are owed to that person, even if somebody else has
-- written it since.
alter table rn_week_checkins add column kept_by uuid;

-- Trigger that notes in `kept_by` who writes a check-in sheet, if the territory is that person's own.
create function private.note_keeper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.kept_by := coalesce((select id from private.me where territory_id = new.territory_id), old.kept_by);
  return new;
end $$;
create trigger rn_week_checkins_20_keeper before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.note_keeper();

-- The people who can open a territory's check-in sheets. `runs`: whether the territory is their own.
create function private.openers(place uuid) returns table (id uuid, runs boolean)
language sql stable security definer set search_path = public, pg_temp as $$
  select p.id, p.territory_id is not distinct from place
  from profiles p
  where p.distributor_id = private.my_distributor() and p.retired_at is null
    and p.role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'fieldhand')
    and (p.territory_id = place or p.role not in ('sales_manager', 'fieldhand')
      or exists (select from rn_role_capabilities c
                 where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'see_all_territories')
      or exists (select from role_assignments s
                 where s.person_id = p.id and s.role = p.role and s.scope_kind = 'territory' and s.scope_id = place
                   and private.today(p.distributor_id) between s.starts_on and coalesce(s.ends_on, 'infinity'))) $$;

-- What those who have just left a territory (`p_gone`) are owed there, of all that no turned-in sheet claims; everything, where nobody runs it any
-- more. `is_run` says whether somebody does, `shut` who of them can't open its sheets by now.
create function rn_left_by(p_territory uuid, p_gone uuid[]) returns jsonb language sql stable as $$
  with unclaimed as materialized (
    select rn_left_to_claim(p_territory) as says
  ), opener as materialized (
    select * from private.openers(p_territory)
  ), keeper as (
    -- Nobody knows who handed out the cash: whoever has kept the territory's sheets.
    select coalesce(kept_by, submitted_by) = any (p_gone) as is_gone from rn_week_checkins
    where territory_id = p_territory and coalesce(kept_by, submitted_by) is not null order by week_ending desc limit 1
  ), told as (
    select not exists (select from opener where runs) as everything, coalesce((select is_gone from keeper), false) as is_gone
  )
  select jsonb_build_object(
    'is_run', not everything,
    'shut', (select coalesce(jsonb_agg(id), '[]') from unnest(p_gone) id where id not in (select id from opener)),
    'weeks', (
      select coalesce(jsonb_agg(week order by week ->> 'week_ending'), '[]')
      from jsonb_array_elements(says -> 'weeks') week
      join rn_week_checkins c on c.territory_id = p_territory and c.week_ending = (week ->> 'week_ending')::date
      where everything or coalesce(c.kept_by = any (p_gone), is_gone)),
    'cash', case when everything or is_gone then says -> 'cash' else '0' end)
  from unclaimed, told $$;

call private.guard_figures('rn_week_checkins');
