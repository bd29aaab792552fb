-- Adds `by` to the number of a store's calls or documents. If another transaction has locked the row, this one takes another row or makes one, so
-- that nobody waits. Only the sum of these rows is right.
create or replace function private.tally(store uuid, of_kind text, in_status text, ordered boolean, by integer) returns void language plpgsql as $$
begin
  update rn_account_tallies set n = n + by where id = (
    select id from rn_account_tallies where account_id = store and kind = of_kind and status = in_status and is_ordered = ordered
    limit 1 for update skip locked);
  if found then return; end if;
  insert into rn_account_tallies (distributor_id, account_id, kind, status, is_ordered, n)
  select distributor_id, id, of_kind, in_status, ordered, by from accounts where id = store;
end $$;
