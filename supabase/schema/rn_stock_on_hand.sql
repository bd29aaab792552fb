-- How much of each part lies in the places whose stock this login may look at. A part that has never moved there has no row: it was never counted,
-- which is not the same as 0. `known` is false for a part that was only sold or returned there: how much there is of it, nobody knows.
-- The view runs with its owner's rights, so it checks itself which places the login may see.
create or replace view rn_stock_on_hand with (security_barrier = true) as
select location_id, part_no, qty as on_hand, last_moved, known
from private.stock
where location_id = any ((select private.seen_locations())::uuid[]);

-- Who is signed in may: select
