-- How many parts each store's shelf has. The Visits list shows only this number, so it doesn't read the shelves themselves.
create or replace view rn_shelf_sizes with (security_invoker = true) as
select account_id, count(*)::integer as lines from rn_account_products where active group by account_id;
