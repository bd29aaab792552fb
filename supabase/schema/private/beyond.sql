-- Answers the first number or day in a JSON value that no column may have; null if there is none. JSON is checked for such values, because it
-- may be written into columns later, for instance when a request is approved.
create or replace function private.beyond(value jsonb) returns text language sql immutable parallel safe as $$
  select jsonb_path_query_first(value, '$.** ? (@.type() == "number" && (@ > 999999999999 || @ < -999999999999)
    || @.type() == "string" && @ like_regex "^[0-9]{4,}-[0-9]{2}-[0-9]{2}($|[T ])" && !(@ like_regex "^(19|2[01])[0-9]{2}-|^2200-"))') #>> '{}' $$;
