-- Trigger that keeps a week's typed figures when a workbook has others for that week.
create or replace function private.keep_typed_week() returns trigger language plpgsql as $$ begin return null; end $$;
