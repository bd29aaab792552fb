-- Trigger that deletes a week without any figure. If it stayed as a typed week, it would keep out the figures of a workbook.
create or replace function private.drop_blank_week() returns trigger language plpgsql as $$
begin
  delete from rn_sales_weeks where id = new.id;
  return null;
end $$;
