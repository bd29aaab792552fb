create or replace function private.has_begun(week date, distributor uuid) returns boolean language sql stable as $$
  select week - 6 <= private.today(distributor) $$;
