create or replace view private.loads_to_pull with (security_barrier = true) as
select * from rn_stock_docs
where distributor_id = (select private.my_distributor()) and kind = 'load'
  and (select private.is_admin() or private.may('pull_bulk') or private.may('verify'))
  and (status = 'draft' or posted_at > now() - interval '1 year');
