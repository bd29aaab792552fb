-- A product that goes is taken off the lines of calls and paper. Acts at the stores hold those first and then ask for the product, so whoever deletes
-- one waits until they are through.
create or replace function private.await_presses() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform pg_advisory_xact_lock(hashtextextended('cash ' || private.my_distributor(), 0));
  perform pg_advisory_xact_lock(hashtextextended('cash ' || id, 0))
  from (select id from territories where distributor_id = private.my_distributor() order by id) t;
  return null;
end $$;
