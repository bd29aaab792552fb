-- A part that never moved has no row: never counted is not zero. Nor is one `known` that has only been sold. The view runs as its owner and
-- tests the location.
create or replace view rn_stock_on_hand with (security_barrier = true) as
select location_id, part_no, qty as on_hand, last_moved, known
from private.stock
where location_id = any ((select private.seen_locations())::uuid[]);

-- Who is signed in may: select
