-- What the signed-in login oversees today beyond its own territory or store: further territories and groups of stores. Rows of `role_assignments`
-- that were written for another role than it has now don't count.
create or replace view private.my_scopes as
select a.scope_kind, a.scope_id
from private.me m
join role_assignments a on a.person_id = m.id and a.role = m.role and a.distributor_id = m.distributor_id
where private.today(m.distributor_id) between a.starts_on and coalesce(a.ends_on, 'infinity');
