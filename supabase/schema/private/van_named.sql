-- The territory whose van a seal names; null if the seal doesn't count. It counts for 60 days: so long may paper wait on a device.
-- `made`: when the paper was signed. If that was after the seal's own day, the seal only counts while its holder is still on that territory.
create or replace function private.van_named(seal text, made timestamptz) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  day constant text := split_part(seal, ' ', 2);
  holder constant text := case when split_part(seal, ' ', 4) <> '' then split_part(seal, ' ', 3) end;
begin
  return (
    select t.id from territories t left join rn_distributor_settings s on s.distributor_id = t.distributor_id
    where t.id::text = split_part(seal, ' ', 1) and t.distributor_id = private.my_distributor()
      and seal = private.van_seal(t.id, day, holder) and day >= (private.today(t.distributor_id) - 60)::text
      and ((made at time zone coalesce(s.timezone, 'America/Denver'))::date::text <= day
        or exists (select from profiles where id::text = holder and territory_id = t.id and retired_at is null)));
end $$;
