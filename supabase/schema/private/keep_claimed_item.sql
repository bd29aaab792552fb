-- Refuses to change the receipts of a check-in sheet if a later sheet has claimed them. Waits while the sheet is being turned in, by itself or
-- together with a later one.
create or replace function private.keep_claimed_item() returns trigger language plpgsql as $$
declare
  sheet rn_week_checkins;
begin
  for sheet in select * from rn_week_checkins where id in (old.checkin_id, new.checkin_id) for share loop
    perform private.check_unclaimed(sheet);
  end loop;
  return coalesce(new, old);
end $$;
