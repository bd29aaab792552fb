-- Trigger for requests for another token value that are made or corrected: writes the present value into them as the old one.
create or replace function private.token_change_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.as_it_stands(new);
end $$;
