-- Trigger: once a store turns down a special order, its open calls may owe nothing more, and are complete then. This runs before the trigger that
-- writes special orders (`private.turndown_effect`), because everybody locks calls first.
create or replace function private.settle_turned_down() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.settle_call(id) from (select id from rn_visits where account_id = new.account_id and status = 'open' order by id) v;
  return null;
end $$;
