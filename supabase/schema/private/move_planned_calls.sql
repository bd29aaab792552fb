-- The plan moves along with the store, from today on; one that is on no territory for a while finds it again with the next.
create or replace function private.move_planned_calls() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_planned_calls set territory_id = new.territory_id
  where account_id = new.id and planned_on >= private.today(new.distributor_id);
  return null;
end $$;
