-- The week under which the work of a day is filed, named by the date on which it ends. The two days after that still belong to it: if weeks end on
-- Fridays, the work of a Sunday is filed under the Friday before.
create or replace function private.pay_week(day date, distributor uuid) returns date
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
declare
  closes integer := coalesce((select week_ends_on from rn_distributor_settings where distributor_id = distributor), 5);
  late integer := (extract(dow from day)::integer - closes + 7) % 7;
begin
  return day - late + case when late > 2 then 7 else 0 end;
end $$;
