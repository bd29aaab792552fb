create or replace function private.check_call(call uuid, store uuid) returns void language plpgsql as $$
declare
  visit record;
begin
  if call is null then return; end if;
  select source, account_id into visit from rn_visits where id = call;
  perform private.check(found, 'The visit of this document has not been saved yet.');
  perform private.check(visit.source <> 'import', 'This visit was imported and invoiced at the time. No document can be raised on it.');
  perform private.check(visit.account_id = store, 'That visit belongs to another store.');
end $$;
