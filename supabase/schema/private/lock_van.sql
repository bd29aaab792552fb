-- Locks a van until the transaction ends. Whoever takes goods off it, or counts it, waits for the others, and then sees what is left.
create or replace function private.lock_van(van uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('van ' || van, 0)) $$;
