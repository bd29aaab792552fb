-- Trigger that refuses a name which another store of the distributor has, with a sentence for the person. The unique index would refuse it, too, but
-- in Postgres's words.
-- A new store whose id is on file already passes, so that the primary key refuses it: by that, the page learns that its first try was saved.
-- For a page, the trigger only runs if the login may add a store on this territory. Otherwise people could find out the names of other stores by
-- trying.
create or replace function private.refuse_taken_name() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  taken text := (select name from accounts
                 where distributor_id = new.distributor_id and norm_account_name(name) = norm_account_name(new.name) and id <> new.id);
begin
  if taken is not null and (tg_op = 'UPDATE' or not exists (select from accounts where id = new.id)) then
    raise exception '% already exists.', taken;
  end if;
  return new;
end $$;
