-- With what it was still to have its call may be over. Calls are locked before the special orders that follow.
create or replace function private.settle_turned_down() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.settle_call(id) from (select id from rn_visits where account_id = new.account_id and status = 'open' order by id) v;
  return null;
end $$;
