-- Trigger that refuses to delete a territory that is in use. Its throw-away accounts are deleted with it, if they were never used.
create or replace function private.keep_busy_territory() returns trigger language plpgsql as $$
declare
  own uuid[] := array (
    select a.id from accounts a join rn_account_settings s on s.account_id = a.id where a.territory_id = old.id and s.internal_kind is not null);
begin
  perform private.check(not exists (select from accounts where territory_id = old.id and id <> all (own)),
    'This territory still has accounts. Move them out first.');
  perform private.check(not exists (
    select from rn_visits where account_id = any (own) union all select from rn_payments where account_id = any (own)
    union all select from rn_account_equipment where account_id = any (own)),
    'This territory''s throw-away account has been used, so the territory stays. Rename it instead.');
  perform private.check(not exists (
    select from rn_stock_locations l
    where l.territory_id = old.id
      and (exists (select from rn_stock_moves where location_id = l.id)
        or exists (select from rn_stock_docs where l.id in (location_id, counterparty_location_id)))),
    'This territory''s van has stock on the books, so the territory stays. Rename it instead.');
  perform private.refuse_needed('territory_id', old.id, 'territory');
  delete from accounts where id = any (own);
  return old;
end $$;
