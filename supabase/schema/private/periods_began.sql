-- The first day of a territory's first pay period. Anything older stands on no check-in sheet.
create or replace function private.periods_began(territory uuid) returns date language sql stable as $$
  select coalesce(s.periods_began_on, t.periods_began_on) from territories t left join rn_distributor_settings s using (distributor_id)
  where t.id = territory $$;
