-- Sets what a token is worth at a store, without a request, for a login that may approve such values. If a request for the token waits, it's approved
-- if somebody else has asked for this very value, and declined otherwise. Answers `approved` or `set`, or `followed` if it's the distributor's own
-- value, which the store then follows. `p_seen`: the value in force and the requested one, as the person has seen them. If a colleague has put yet
-- another value there since, nothing is written, and the answer is `changed`.
create or replace function rn_token_set(p_account uuid, p_colour text, p_value numeric, p_seen numeric[] default null) returns text language plpgsql as $$
declare
  ask rn_token_changes;
begin
  perform private.check(private.may('approve_spiff_change'), 'What a token is worth changes only with the distributor''s approval.');
  perform private.check(p_account in (select * from private.worked_accounts()), 'That store is outside your reach.');
  select * into ask from rn_token_changes where account_id = p_account and colour = p_colour and status = 'requested' for update;
  perform private.lock_tokens(p_account);
  if p_seen is not null and (ask.new_value <> p_value and ask.new_value is distinct from p_seen[2] or exists (
    select from rn_account_spiff_columns
    where account_id = p_account and kind = 'token' and colour = p_colour and rate not in (p_value, p_seen[1]))) then
    return 'changed';
  end if;
  if ask.new_value = p_value and ask.requested_by <> auth.uid() then
    -- With the approval, a trigger sets the value (`private.token_change_effect`).
    update rn_token_changes
    set approved_at = now(), old_value = private.token_value(distributor_id, account_id, colour) where id = ask.id;
    return 'approved';
  end if;
  perform private.put_token_value(a, p_colour, p_value) from accounts a where a.id = p_account;
  update rn_token_changes set declined_at = now(), decline_reason = 'Set to ' || private.money(p_value) || ' directly by the distributor'
  where id = ask.id;
  return case when exists (select from rn_spiff_rates where account_id = p_account and kind = 'token' and colour = p_colour) then 'set' else 'followed' end;
end $$;
