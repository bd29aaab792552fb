-- Today's seal of each van whose territory the caller works (`private.van_seal`). A device keeps it for paper that it makes without signal: the seal
-- says from which van the goods came.
create or replace view rn_van_seals with (security_invoker = true) as
select id as territory_id, private.van_seal(id, private.today(distributor_id)::text, auth.uid()::text) as seal
from territories where id = any ((select private.worked_territories())::uuid[]);
