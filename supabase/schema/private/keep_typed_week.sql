-- Trigger that keeps a week's typed figures when a workbook has others for that week: it answers null, so the row isn't updated.
create or replace function private.keep_typed_week() returns trigger language plpgsql as $$ begin return null; end $$;
