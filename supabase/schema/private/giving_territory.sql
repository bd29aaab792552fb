-- The territory whose van gives the goods of a document. Paper that was made without signal has brought the seal of a van (`fieldhand.van`): the
-- goods came off that one, whoever sends the paper, and whatever territory its store is in by then. Otherwise it's `asked`, or the store's own
-- territory if the login doesn't reach that one.
create or replace function private.giving_territory(asked uuid, store uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (
    select coalesce(nullif(current_setting('fieldhand.van', true), '')::uuid,
      case when asked is null or asked = any (private.worked_territories()) then asked else territory_id end)
    from accounts where id = store);
end $$;
