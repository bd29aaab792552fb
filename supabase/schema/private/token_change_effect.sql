-- Trigger that sets the requested value of a token once it is approved. If the approval is taken back, the old value counts again. If somebody has
-- set yet another one since, that stays, and `kept` names it.
create or replace function private.token_change_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stands numeric;
begin
  perform private.lock_tokens(new.account_id);
  stands := private.token_value(new.distributor_id, new.account_id, new.colour);
  if new.status = 'approved' then
    perform private.refuse_unseen(private.set_since(new, private.as_it_stands(old)));
    new.old_value := stands;
  elsif stands is distinct from new.new_value then
    new.kept := private.money(stands) || ' a token';
    return new;
  end if;
  perform private.put_token_value(a, new.colour, case new.status when 'approved' then new.new_value else new.old_value end)
  from accounts a where a.id = new.account_id;
  return new;
end $$;
