-- A workbook never takes the place of what somebody typed, whenever that was.
create or replace function private.keep_typed_week() returns trigger language plpgsql as $$ begin return null; end $$;
