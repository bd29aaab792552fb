-- Trigger that gives a store the requested terms of payment once they are approved. If the approval is taken back, the store gets the old ones again.
-- If somebody has set yet others since, those stay, and `kept` names them.
create or replace function private.term_change_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stands text;
begin
  select terms into stands from rn_account_settings where account_id = new.account_id for update;
  if new.status = 'approved' then
    perform private.refuse_unseen(private.set_since(new, private.as_it_stands(old)));
    new.old_terms := stands;
  elsif stands is distinct from new.new_terms then
    new.kept := coalesce(private.joined('', stands), 'no terms');
    return new;
  end if;
  insert into rn_account_settings (account_id, distributor_id, terms)
  values (new.account_id, new.distributor_id, case new.status when 'approved' then new.new_terms else new.old_terms end)
  on conflict (account_id) do update set terms = excluded.terms;
  return new;
end $$;
