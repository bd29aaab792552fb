-- After the write, because a `before insert` also sees upserts that leave the list as it stands.
create or replace function private.guard_price_list() returns trigger language plpgsql as $$
begin
  perform private.check(new.price_list_id is null or new.price_list_id is not distinct from old.price_list_id
    or private.may_price_by(new.price_list_id::text, (select territory_id from accounts where id = new.account_id)),
    'This store''s territory does not carry that price list.');
  return null;
end $$;
