create or replace function private.keep_workbook() returns trigger language plpgsql as $$
begin
  new.from_workbook := new.source = 'import' or tg_op = 'UPDATE' and old.from_workbook;
  return new;
end $$;
