-- The latest `week_ending` under which something is filed that still counts in `week`. It may be up to three days later than the week's own, because
-- somebody has typed another day, or because weeks ended on another weekday then.
create or replace function private.filed_until(week date) returns date language sql immutable parallel safe as $$ select week + 3 $$;
