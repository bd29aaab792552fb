-- The last day under which something is filed that counts in a week: somebody typed its week ending, or another day closed the weeks then.
create or replace function private.filed_until(week date) returns date language sql immutable parallel safe as $$ select week + 3 $$;
