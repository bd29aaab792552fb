-- Whether a run that is filed under the week ending `filed` counts in the week ending `week`. These may differ by up to three days, because the weeks
-- may have ended on another weekday when the run was filed.
create or replace function private.counts_in(filed date, week date) returns boolean language sql immutable as $$
  select filed between week - 3 and week + 3 $$;
