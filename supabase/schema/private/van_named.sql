-- The territory whose van a seal is of, for as long as work may wait on a device. It serves paper that was made while its holder had that van: up to
-- the seal's own day, and later for as long as the van is theirs.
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
