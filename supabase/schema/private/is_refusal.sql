-- Whether an error is a refusal: the same request would meet it again. Any other error, a deadlock for instance, is left to the client, which can
-- send the whole request again. `state`: the error's SQLSTATE.
create or replace function private.is_refusal(state text) returns boolean language sql immutable parallel safe as $$
  select state !~ '^(40|53|54|55|57|58|XX)' $$;
