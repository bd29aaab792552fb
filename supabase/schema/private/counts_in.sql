-- Whether a run counts in a week. One that was filed while another day closed the week counts in the week that ends nearest.
create or replace function private.counts_in(filed date, week date) returns boolean language sql immutable as $$
  select filed between week - 3 and week + 3 $$;
