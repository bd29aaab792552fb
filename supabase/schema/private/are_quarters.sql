-- Four shares of a year, which come to the whole of it but for what was rounded.
create or replace function private.are_quarters(shares numeric[], rounded numeric) returns boolean language sql immutable parallel safe as $$
  select cardinality(shares) = 4 and array_position(shares, null) is null and 0 <= all (shares)
     and abs(shares[1] + shares[2] + shares[3] + shares[4] - 1) <= rounded $$;
