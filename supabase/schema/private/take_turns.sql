-- Trigger for documents that take goods off a van: locks the van, so that people who do this at the same moment take turns.
create or replace function private.take_turns() returns trigger language plpgsql as $$
begin
  perform private.lock_van(private.giving_van(new));
  return new;
end $$;
