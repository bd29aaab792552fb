-- Trigger that sets `sheet_date`, the day that decides on which check-in sheet an agreement on machines stands. An agreement on a sheet that was
-- turned in stays there, even if its date is corrected afterwards.
create or replace function private.date_on_sheet() returns trigger language plpgsql as $$
declare
  closed constant date := private.closed_for(new.account_id);
begin
  new.sheet_date := case when old.sheet_date <= closed then old.sheet_date else greatest(new.agreement_date, closed + 1) end;
  return new;
end $$;
