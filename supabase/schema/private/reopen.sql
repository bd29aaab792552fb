-- What a finished call orders late, or void paper leaves to it, is billed there, also what came in since it was over.
create or replace function private.reopen(call uuid) returns void language sql as $$
  select set_config('fieldhand.reopened', call::text, true) $$;
