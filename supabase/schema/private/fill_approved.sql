-- Trigger for approved special orders: fills them from the warehouse's stock, if that has enough.
create or replace function private.fill_approved() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.fill_from_shelf(new.distributor_id);
  return null;
end $$;
