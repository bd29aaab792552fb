-- Whether `shares` are four shares of a year that add up to 1. `rounded`: how far the sum may be off, because the shares were rounded.
create or replace function private.are_quarters(shares numeric[], rounded numeric) returns boolean language sql immutable parallel safe as $$
  select cardinality(shares) = 4 and array_position(shares, null) is null and 0 <= all (shares)
     and abs(shares[1] + shares[2] + shares[3] + shares[4] - 1) <= rounded $$;
