-- A week that has neither figure is none: left standing as typed, it would keep a workbook out.
create or replace function private.drop_blank_week() returns trigger language plpgsql as $$
begin
  delete from rn_sales_weeks where id = new.id;
  return null;
end $$;
