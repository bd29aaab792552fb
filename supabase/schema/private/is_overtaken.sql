-- Whether a save comes too late, because what is on file was saved after it. `sent` and `stands`: when each of them was saved, by its device's clock.
-- A time on file that lies more than five minutes in the future doesn't count: a device whose clock runs ahead would otherwise keep everybody's later
-- saves out.
create or replace function private.is_overtaken(sent timestamptz, stands timestamptz) returns boolean
language sql stable parallel safe as $$
  select sent < stands and stands <= now() + interval '5 minutes' $$;
