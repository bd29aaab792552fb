-- Deletes a store with all that hangs on it, as long as nobody needs any of that. One with a history goes only as a copy, proven at this very moment:
-- otherwise the proof that failed comes back, and everything stands. What devices still hold of a copy goes to the one to keep. `p_seen` is the mark
-- of what somebody has agreed to delete: whatever came since stops it. Null when the store is gone, an earlier time included.
create or replace function rn_account_delete(p_id uuid, p_copy_of uuid default null, p_seen text default null) returns jsonb language plpgsql as $$
declare
  step text;
  proof jsonb;
  has_history boolean;
begin
  perform private.check(private.is_admin(), 'Only a distributor admin can delete an account.');
  -- As acts take them. Two copies may be deleted for each other's sake at once.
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
