-- Trigger for a special order that arrives on a van: adds it to the van's stock.
create or replace function private.come_in() returns trigger language plpgsql as $$
begin
  perform private.put_on_van(new);
  return null;
end $$;
