-- Whether a store is a throw-away account that takes what is written off.
create or replace function private.is_thrown_away(store uuid) returns boolean language plpgsql stable as $$
begin
  return exists (select from rn_account_settings where account_id = store and internal_kind = 'writeoff');
end $$;
