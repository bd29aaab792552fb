-- Whoever takes goods off a van waits for those who are at it, and then sees what is left.
create or replace function private.lock_van(van uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('van ' || van, 0)) $$;
