-- Trigger for a new load ticket: puts the special orders onto it that wait in the warehouse for this van.
create or replace function private.load_what_waits() returns trigger language plpgsql as $$
begin
  perform private.load_special_orders(new);
  return null;
end $$;
