-- Whoever may approve a value sets it outright. What somebody else has asked for is approved when it is that very value, and declined otherwise.
-- Answers `approved`, `set`, or `followed` when it is the distributor's own value. `p_seen` is what the person saw, the value in force and the one
-- that was asked for: where a colleague has put another one there since, nothing is written, and the answer is `changed`.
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
    update rn_token_changes
    set approved_at = now(), old_value = private.token_value(distributor_id, account_id, colour) where id = ask.id;
    return 'approved';
  end if;
  perform private.put_token_value(a, p_colour, p_value) from accounts a where a.id = p_account;
  update rn_token_changes set declined_at = now(), decline_reason = 'Set to ' || private.money(p_value) || ' directly by the distributor'
  where id = ask.id;
  return case when exists (select from rn_spiff_rates where account_id = p_account and kind = 'token' and colour = p_colour) then 'set' else 'followed' end;
end $$;
