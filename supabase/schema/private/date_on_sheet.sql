-- What a turned-in sheet has told of stays on it, whatever its date is corrected to.
create or replace function private.date_on_sheet() returns trigger language plpgsql as $$
declare
  closed constant date := private.closed_for(new.account_id);
begin
  new.sheet_date := case when old.sheet_date <= closed then old.sheet_date else greatest(new.agreement_date, closed + 1) end;
  return new;
end $$;
