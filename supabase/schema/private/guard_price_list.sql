-- Trigger that refuses a price list which the store's territory doesn't carry (`private.may_price_by`).
-- It runs after the write: a `before insert` trigger would also see upserts of rows that are on file, and refuse a list that stays as it is.
create or replace function private.guard_price_list() returns trigger language plpgsql as $$
begin
  perform private.check(new.price_list_id is null or new.price_list_id is not distinct from old.price_list_id
    or private.may_price_by(new.price_list_id::text, (select territory_id from accounts where id = new.account_id)),
    'This store''s territory does not carry that price list.');
  return null;
end $$;
