-- Brings the status of a call up to date when one of its documents is made, deleted or moved to another call, or changes its own status. A call that
-- has no documents left is complete if it was closed without a sale, and open otherwise.
create or replace function private.settle_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if new.status is not distinct from old.status and new.visit_id is not distinct from old.visit_id then return null; end if;
  perform private.settle_call(id, true) from (select id from rn_visits where id in (old.visit_id, new.visit_id) order by id) v;
  return null;
end $$;
