-- How many parts each store's shelf carries: a list says no more of it.
create or replace view rn_shelf_sizes with (security_invoker = true) as
select account_id, count(*)::integer as lines from rn_account_products where active group by account_id;
