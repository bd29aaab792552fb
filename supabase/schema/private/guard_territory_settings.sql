-- Trigger that lets only admins change the delivery and the salesperson of a territory. Others who may work there can change the number of its van.
-- It runs after the write: a `before insert` trigger would also see upserts of rows that are on file, and refuse values that stay as they are.
create or replace function private.guard_territory_settings() returns trigger language plpgsql as $$
begin
  perform private.check(
    private.is_admin()
    or new.delivery_mode = coalesce(old.delivery_mode, 'none') and new.salesperson is not distinct from old.salesperson
      and new.territory_id = coalesce(old.territory_id, new.territory_id),
    'Only a distributor admin sets a territory''s delivery and salesperson.');
  return null;
end $$;
