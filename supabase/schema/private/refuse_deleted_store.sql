-- Trigger that refuses a new store with the id of a deleted one, if that has left machines or their paper. These outlive a store, and only the office
-- can read them then. If a new store had that id, others could, too.
create or replace function private.refuse_deleted_store() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_account_equipment where account_id = new.id)
    and not exists (select from rn_equipment_agreements where account_id = new.id)
    and not exists (select from rn_equipment_returns where account_id = new.id),
    'That account was deleted, and its papers are the office''s now. Add it anew.');
  return null;
end $$;
