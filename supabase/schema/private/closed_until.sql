-- The last week that a territory has turned in. Turning it in has closed the weeks before it, too.
create or replace function private.closed_until(territory uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return (select max(week_ending) from rn_week_checkins where territory_id = territory and submitted_at is not null);
end $$;
