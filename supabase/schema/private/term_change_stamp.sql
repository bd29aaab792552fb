-- Trigger for requests for other terms of payment that are made or corrected: writes the present terms into them as the old ones.
create or replace function private.term_change_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.as_it_stands(new);
end $$;
