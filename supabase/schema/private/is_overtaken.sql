-- A device whose clock runs ahead must not keep everybody's later saves out: nobody's are older than a state from the future.
create or replace function private.is_overtaken(sent timestamptz, stands timestamptz) returns boolean
language sql stable parallel safe as $$
  select sent < stands and stands <= now() + interval '5 minutes' $$;
