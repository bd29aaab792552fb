create or replace function private.take_turns() returns trigger language plpgsql as $$
begin
  perform private.lock_van(private.giving_van(new));
  return new;
end $$;
