-- Managers may only move people between territories that they oversee themselves, even if they may see others. Admins may use all.
create or replace function private.guard_placing() returns trigger language plpgsql as $$
declare
  own uuid[] := case when private.is_admin() then private.worked_territories() else private.held_territories() end;
begin
  perform private.check(not private.is_deleted('territories', new.territory_id), 'That territory has been deleted meanwhile.');
  perform private.check((old.territory_id <> all (own) or new.territory_id <> all (own)) is not true,
    'You can only place people on territories you oversee.');
  return new;
end $$;
