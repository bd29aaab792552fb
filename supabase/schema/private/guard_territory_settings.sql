-- Whoever works a territory writes its van number. After the write: the check-in page upserts without the other columns.
create or replace function private.guard_territory_settings() returns trigger language plpgsql as $$
begin
  perform private.check(
    private.is_admin()
    or new.delivery_mode = coalesce(old.delivery_mode, 'none') and new.salesperson is not distinct from old.salesperson
      and new.territory_id = coalesce(old.territory_id, new.territory_id),
    'Only a distributor admin sets a territory''s delivery and salesperson.');
  return null;
end $$;
