create or replace function private.keep_busy_account() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_visits where account_id = old.id)
    and not exists (select from rn_invoices where account_id = old.id) and not exists (select from rn_spiff_runs where account_id = old.id),
    'This account still has calls, documents or payout runs. Clear them first.');
  perform private.check(not exists (select from profiles where dealer_id = old.id),
    'This account still has store logins. Move or remove them first.');
  perform private.refuse_needed('account_id', old.id, 'account');
  return old;
end $$;
