-- A large distributor, on which the speed of reads is measured: its stores had a call in each of the last weeks. How many territories, stores in each
-- and weeks there are is in the settings `size.…`, which `filled.ts` makes.
-- No trigger runs. What triggers would fill in is written here.
set local session_replication_role = replica;

insert into distributors (name) values ('Size');
insert into rn_distributor_settings (distributor_id, document_prefix, last_document) select id, 'SZ', 999999 from distributors;
insert into rn_role_capabilities (distributor_id, role, capability)
select id, role, capability from distributors,
(values ('sales_manager', 'see_all_territories'), ('distributor_admin', 'build_stock_order'), ('distributor_admin', 'pull_orders')) g (role, capability);
insert into territories (distributor_id, name) select id, lpad(n::text, 2, '0')
from distributors, generate_series(1, current_setting('size.territories')::integer) n;
insert into rn_stock_locations (distributor_id, territory_id, kind, name) select distributor_id, id, 'territory', name from territories;
insert into rn_stock_locations (distributor_id, kind, name) select id, 'warehouse', 'Warehouse' from distributors;
insert into accounts (distributor_id, territory_id, name)
select t.distributor_id, t.id, 'Store ' || t.name || '-' || lpad(n::text, 2, '0')
from territories t, generate_series(1, current_setting('size.stores')::integer) n;

-- A rep on the first territory, a login of its first store, an admin, and a manager who sees every territory.
insert into auth.users (email) select person || '@example.com' from unnest('{rep,store,admin,manager}'::text[]) person;
insert into profiles (id, email, role, distributor_id, territory_id, dealer_id)
select u.id, u.email, p.role, a.distributor_id, case when p.role = 'fieldhand' then a.territory_id end, case when p.role = 'parts' then a.id end
from accounts a,
(values ('rep', 'fieldhand'), ('store', 'parts'), ('admin', 'distributor_admin'), ('manager', 'sales_manager')) p (person, role)
join auth.users u on u.email = person || '@example.com'
where a.name = 'Store 01-01';

insert into rn_products (distributor_id, part_no, part_short, description, case_qty)
select id, 'K' || n || '-' || n % 9, 'K' || n, 'Cleaner ' || n, 12 from distributors, generate_series(1, 1500) n;
insert into rn_price_lists (distributor_id, name) select id, 'List ' || n from distributors, generate_series(1, 3) n;
insert into rn_price_list_items (distributor_id, price_list_id, product_id, effective_from, price)
select l.distributor_id, l.id, p.id, day, 25 from rn_price_lists l, rn_products p, unnest('{1900-01-01,2025-01-01}'::date[]) day;
insert into rn_account_settings (distributor_id, account_id, price_list_id, account_no, labor_rate)
select a.distributor_id, a.id, l.id, a.name, 120 from accounts a join rn_price_lists l on l.name = 'List 1';

-- All shelves have the same 25 parts.
create temporary table carried on commit drop as
select id, part_no, row_number() over (order by part_no) as nth from rn_products order by part_no limit 25;
insert into rn_account_products (distributor_id, account_id, part_no, product_id, par, advisor_incentive, tech_incentive, size_gallons,
                                 qts_per_service, labor_time, sort)
select a.distributor_id, a.id, c.part_no, c.id, 12, 2.5, 2.5, 0.25, 1, 0.5, c.nth from accounts a, carried c;

-- The calls, the oldest first, with some eight lines each.
insert into rn_visits (distributor_id, account_id, account_name, territory_id, visit_date, week_ending, source, status, visited_by, created_at)
select a.distributor_id, a.id, a.name, a.territory_id, day, day + 3, 'app', 'complete', rep.id, day
from generate_series(current_setting('size.weeks')::integer, 1, -1) week, lateral (select current_date - week * 7 as day) d, accounts a,
     profiles rep
where rep.role = 'fieldhand';
insert into rn_visit_lines (distributor_id, visit_id, account_id, part_no, product_id, par_at_visit, counted, suggested, ordered, sort)
select v.distributor_id, v.id, v.account_id, c.part_no, c.id, 12, 5, 7, 7, c.nth
from (select *, row_number() over (order by created_at, id) as n from rn_visits) v
join carried c on (c.nth + v.n) % 3 = 0;
-- Without statistics, the sums of each store would read the calls of all stores.
analyze rn_visits, rn_visit_lines;
select private.keep_shelf(account_id, year)
from (select distinct account_id, extract(year from visit_date)::integer as year from rn_visits) s;

-- Each call has its document. The signature is a short one: Postgres keeps long ones apart from the row, where they don't slow its reads.
insert into rn_invoices (distributor_id, account_id, territory_id, visit_id, kind, status, document_no, doc_date, week_ending, customer_no, salesperson,
                         bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code,
                         ship_to_name, ship_to_address, ship_to_city, ship_to_state, ship_to_postal_code,
                         signature, signed_at, received_by, delivered_at, created_at)
select distributor_id, account_id, territory_id, id, 'product', 'signed', 'SZ-' || lpad((row_number() over (order by created_at, id))::text, 6, '0'),
       visit_date, week_ending, account_name, 'rep',
       account_name, '1200 South Main Street', 'Salt Lake City', 'UT', '84101', account_name, '1200 South Main Street', 'Salt Lake City', 'UT', '84101',
       'data:image/png;base64,', created_at, 'Lee', created_at, created_at
from rn_visits;
insert into rn_invoice_lines (distributor_id, invoice_id, account_id, product_id, part_no, description, qty, unit_price, unit_incentive, sort)
select l.distributor_id, i.id, i.account_id, l.product_id, l.part_no, 'Cleaner', l.ordered, 25, 1.25, l.sort
from rn_invoices i join rn_visit_lines l on l.visit_id = i.visit_id;
insert into rn_invoice_totals
select l.invoice_id, l.distributor_id, l.account_id, sum(amount), sum(net_amount), sum(incentive_amount), sum(qty), count(*), 0, i.week_ending
from rn_invoice_lines l join rn_invoices i on i.id = l.invoice_id group by 1, 2, 3, i.week_ending;
insert into rn_account_tallies (distributor_id, account_id, kind, status, is_ordered, n)
select distributor_id, account_id, 'visit', status, false, count(*) from rn_visits group by 1, 2, 4
union all
select distributor_id, account_id, kind, status, ordered_at is not null, count(*) from rn_invoices group by 1, 2, 3, 4, 5;
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id)
select l.distributor_id, v.id, l.product_id, l.part_no, -l.qty, 'sale', i.id
from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id join rn_stock_locations v on v.territory_id = i.territory_id;
insert into private.stock (location_id, part_no, qty, last_moved, known)
select location_id, part_no, sum(qty), max(occurred_at), false from rn_stock_moves group by 1, 2;

-- A payout in every fourth week.
insert into rn_spiff_runs (distributor_id, account_id, territory_id, run_date, week_ending)
select distributor_id, account_id, territory_id, visit_date, week_ending from rn_visits where (current_date - visit_date) % 28 = 7;
insert into rn_spiff_lines (distributor_id, run_id, account_id, territory_id, payee_name, staff_group, method, earned, paid)
select r.distributor_id, r.id, r.account_id, r.territory_id, 'Payee ' || n, 'advisor', 'card', 20, 20 from rn_spiff_runs r, generate_series(1, 4) n;

-- Before these calls, there are old ones from the distributor's former sheets: a year of calls, with the sums of twenty months, and what each store has
-- sold of ten products.
insert into rn_history_visits (distributor_id, territory_code, territory_id, dealer_name, account_id, visit_date, cost, cost_incentive)
select a.distributor_id, t.name, t.id, a.name, a.id, day, 175, 183.75
from generate_series(1, 52) week, lateral (select current_date - (current_setting('size.weeks')::integer + week) * 7 as day) d,
     accounts a join territories t on t.id = a.territory_id;
insert into rn_history_months (distributor_id, territory_code, territory_id, dealer_name, account_id, year, month, visits, units, cost, cost_incentive,
                               segment)
select a.distributor_id, t.name, t.id, a.name, a.id, extract(year from month), extract(month from month), 4, 28, 700, 735, 'dealership'
from accounts a join territories t on t.id = a.territory_id,
     date_trunc('month', current_date - current_setting('size.weeks')::integer * 7) began,
     generate_series(began - interval '20 months', began - interval '1 month', interval '1 month') month;
insert into rn_history_products (distributor_id, territory_code, territory_id, dealer_name, account_id, year, product_code, product_name, monthly, total,
                                 price, units, unit_cost)
select a.distributor_id, t.name, t.id, a.name, a.id, year, c.part_no, 'Cleaner', array_fill(840.0, '{12}'), 10080, 84, 120, 27.5
from accounts a join territories t on t.id = a.territory_id, carried c,
     generate_series(extract(year from current_date)::integer - 2, extract(year from current_date)::integer) year
where c.nth <= 10;
analyze rn_invoices, rn_invoice_totals, rn_history_visits, rn_history_months;
select private.keep_purchases(account_id, year)
from (select distinct account_id, extract(year from doc_date)::integer as year from rn_invoices) d;
insert into rn_history_loads select id, 1, now() from distributors;
insert into rn_line_prices (account_id, part_no, effective_from, distributor_id, written_on, product_id, size_gallons, qts_per_service, advisor_incentive,
                            tech_incentive, labor_time, price_list_id, account_labor_rate)
select l.account_id, l.part_no, day, l.distributor_id, day, l.product_id, l.size_gallons, l.qts_per_service, l.advisor_incentive, l.tech_incentive,
       l.labor_time, a.price_list_id, a.labor_rate
from rn_account_products l join rn_account_settings a using (account_id), unnest(array[date '1900-01-01', current_date - 100]) day;
