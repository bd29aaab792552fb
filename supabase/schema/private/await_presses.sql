-- Trigger that makes the deletion of a product wait until all acts at stores are over (`private.hold`). The deletion takes the product off the lines
-- of calls and documents. Acts lock these lines first and the product afterwards, so the two could otherwise wait for each other.
create or replace function private.await_presses() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform pg_advisory_xact_lock(hashtextextended('cash ' || private.my_distributor(), 0));
  perform pg_advisory_xact_lock(hashtextextended('cash ' || id, 0))
  from (select id from territories where distributor_id = private.my_distributor() order by id) t;
  return null;
end $$;
