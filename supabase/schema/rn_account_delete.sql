-- Deletes a store with all that belongs to it, unless some of that is still needed. Answers null when the store is gone, also if it was deleted
-- before.
-- A store with calls or documents is deleted only as a copy of `p_copy_of`, the store to keep. `rn_account_copy` compares the two once more: if the
-- store is no copy, that answer comes back, and nothing is deleted. What devices still hold for a deleted copy goes to the store that was kept.
-- `p_seen`: the `mark` from `rn_account_attached` when the person agreed. If it has changed since, the store isn't deleted.
create or replace function rn_account_delete(p_id uuid, p_copy_of uuid default null, p_seen text default null) returns jsonb language plpgsql as $$
declare
  step text;
  proof jsonb;
  has_history boolean;
begin
  perform private.check(private.is_admin(), 'Only a distributor admin can delete an account.');
  -- Locks come in the same order as in all other functions. Both stores are locked at once, by their ids, because each may be deleted as a copy of
  -- the other at the same moment.
  perform from accounts where id in (p_id, p_copy_of) order by id for update;
  perform private.lock_machines(p_id), private.lock_payouts(p_id);
  if not exists (select from accounts where id = p_id) then return null; end if;
  perform from rn_invoices where account_id = p_id order by id for update;
  has_history := exists (select from rn_visits where account_id = p_id union all select from rn_invoices where account_id = p_id);
  if p_copy_of is not null and has_history then
    perform from rn_visits where account_id = p_copy_of order by id for share;
    proof := rn_account_copy(p_id, p_copy_of);
    if proof -> 'calls' = '0' or proof -> 'alone' <> '[]' then return proof; end if;
  end if;
  perform private.check(
    (p_seen is null or p_seen = rn_account_attached(p_id) ->> 'mark') and (p_copy_of is not null or not has_history),
    'Somebody has worked with this account meanwhile. Press Delete again to see what it has by now.');
  perform private.refuse_needed('account_id', p_id, 'account');

  step := 'Stock movements';
  delete from rn_stock_moves where invoice_id in (select id from rn_invoices where account_id = p_id);
  step := 'Invoices';
  delete from rn_invoices where account_id = p_id;
  step := 'Visits';
  delete from rn_visits where account_id = p_id;
  step := 'The account row';
  if p_copy_of is not null then perform private.keep_instead(p_id, p_copy_of); end if;
  delete from accounts where id = p_id;
  return null;
exception when others then
  raise exception '%', concat_ws(': ', step, sqlerrm) using errcode = sqlstate;
end $$;
