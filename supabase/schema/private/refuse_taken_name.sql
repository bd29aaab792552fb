-- Says in words what the unique index refuses. An insert whose id is on file is left to the primary key: the page learns from that
-- refusal that its first try landed. Nobody learns of a store by trying names where the row rules would refuse the row.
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
