-- The signed-in login. There is no row if it is retired or has no distributor, so it has no rights then.
-- `works`: whether it may do a rep's work. `is_store`: whether it is the login of a store, which is its `dealer_id`. `sees_all`: whether it sees all
-- territories.
create or replace view private.me as
select id, distributor_id, role, territory_id, dealer_id,
       role in ('admin', 'super_admin') as is_super,
       role in ('admin', 'super_admin', 'distributor_admin') as is_admin,
       role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'fieldhand') as works,
       role in ('manager', 'advisor', 'parts') as is_store,
       role in ('admin', 'super_admin', 'distributor_admin') or exists (
         select from rn_role_capabilities c
         where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'see_all_territories') as sees_all
from profiles p
where id = (select auth.uid()) and distributor_id is not null and retired_at is null;
