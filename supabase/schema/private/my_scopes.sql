-- What it oversees today beyond its own territory or store. Rows written for a role that it no longer has grant nothing.
create or replace view private.my_scopes as
select a.scope_kind, a.scope_id
from private.me m
join role_assignments a on a.person_id = m.id and a.role = m.role and a.distributor_id = m.distributor_id
where private.today(m.distributor_id) between a.starts_on and coalesce(a.ends_on, 'infinity');
