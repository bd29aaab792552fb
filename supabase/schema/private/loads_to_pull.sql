-- The load tickets on the warehouse's list: those that wait, and those that were received in the last year. This view runs with its owner's rights,
-- so it checks the login itself. The views built on it compute their columns only for the tickets that a request asks for.
create or replace view private.loads_to_pull with (security_barrier = true) as
select * from rn_stock_docs
where distributor_id = (select private.my_distributor()) and kind = 'load'
  and (select private.is_admin() or private.may('pull_bulk') or private.may('verify'))
  and (status = 'draft' or posted_at > now() - interval '1 year');
