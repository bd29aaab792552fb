-- Refuses a week in a mistyped year: no page would show again what is filed there.
create or replace function private.check_year(week date, distributor uuid) returns void language plpgsql as $$
begin
  perform private.check((isfinite(week) and week > private.today(distributor) + 366) is not true,
    to_char(week, 'MM/DD/YYYY') || ' is more than a year ahead — check the year.');
  perform private.check((week < '2000-01-01') is not true, to_char(week, 'MM/DD/YYYY') || ' is long past — check the year.');
end $$;
