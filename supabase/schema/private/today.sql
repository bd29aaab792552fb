-- Today where the distributor is: business days are never the UTC date.
create or replace function private.today(distributor uuid) returns date
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return now() at time zone coalesce((select timezone from rn_distributor_settings where distributor_id = distributor), 'America/Denver');
end $$;
