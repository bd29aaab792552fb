-- Lets a finished call bill special orders that have arrived since it was over: until the transaction ends, `private.owed` treats it as open.
create or replace function private.reopen(call uuid) returns void language sql as $$
  select set_config('fieldhand.reopened', call::text, true) $$;
