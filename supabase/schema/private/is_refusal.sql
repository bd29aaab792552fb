-- Whether an error comes again when the request does. Any other is left to the client, which sends the whole once more.
create or replace function private.is_refusal(state text) returns boolean language sql immutable parallel safe as $$
  select state !~ '^(40|53|54|55|57|58|XX)' $$;
