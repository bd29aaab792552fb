-- A second, small distributor on the same service, with a little of everything. Nobody at Marsh Supply ever sees a row of it.

insert into distributors (id, name) values (seed.id(2), 'Teal Ridge Supply');
insert into territories (id, distributor_id, name) values (seed.id(2012), seed.id(2), '12');
insert into auth.users (id, instance_id, aud, role, email, email_confirmed_at, raw_app_meta_data, raw_user_meta_data, created_at, updated_at)
select seed.id(2201), instance_id, aud, role, 'vera@tealridge.example', email_confirmed_at, raw_app_meta_data, raw_user_meta_data, now(), now()
from auth.users where id = seed.id(201);
insert into profiles (id, name, email, role, distributor_id)
values (seed.id(2201), 'Vera', 'vera@tealridge.example', 'distributor_admin', seed.id(2));

select set_config('request.jwt.claims', jsonb_build_object('sub', seed.id(2201))::text, true);
select rn_setup_distributor('TR', 'America/Los_Angeles', 5);
select set_config('request.jwt.claims', '', true);

insert into rn_price_lists (id, distributor_id, name) values (seed.id(2501), seed.id(2), 'Ridge list');
insert into rn_products (id, distributor_id, part_no, description) values (seed.id(2502), seed.id(2), 'TR-1', 'Ridge brake cleaner');
insert into rn_price_list_items (distributor_id, price_list_id, product_id, effective_from, price)
values (seed.id(2), seed.id(2501), seed.id(2502), '1900-01-01', 4.10);

insert into accounts (id, distributor_id, name, territory_id) values
  (seed.id(2301), seed.id(2), 'Lantern Auto', seed.id(2012)), (seed.id(2302), seed.id(2), 'Quarter Mile Garage', seed.id(2012));
insert into rn_account_settings (distributor_id, account_id, price_list_id, account_no, city, state)
select distributor_id, id, seed.id(2501), 'T-' || right(id::text, 3), 'Elko', 'NV' from accounts where distributor_id = seed.id(2);
insert into rn_account_contacts (distributor_id, account_id, role_label, name) values (seed.id(2), seed.id(2301), 'Owner', 'Ada Lantern');
insert into rn_account_employees (distributor_id, account_id, name, kind) values (seed.id(2), seed.id(2301), 'Ada Lantern', 'parts');
insert into rn_account_products (distributor_id, account_id, part_no, product_id, par)
select distributor_id, id, 'TR-1', seed.id(2502), 6 from accounts where distributor_id = seed.id(2);

insert into rn_visits (id, distributor_id, account_id, territory_id, visit_date, week_ending, source, status, visited_by)
select seed.id(2600), seed.id(2), seed.id(2301), seed.id(2012), seed.day(3), private.pay_week(seed.day(3), seed.id(2)), 'app', 'open', seed.id(2201);
insert into rn_visit_lines (distributor_id, visit_id, part_no, product_id, par_at_visit, counted, suggested, ordered)
values (seed.id(2), seed.id(2600), 'TR-1', seed.id(2502), 6, 2, 4, 4);
insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on)
select seed.id(2), seed.id(2012), seed.id(2302), today from seed.clock;
insert into rn_invoices (id, distributor_id, account_id, territory_id, visit_id, kind, doc_date, week_ending)
select seed.id(2700), distributor_id, account_id, territory_id, id, 'product', visit_date, week_ending from rn_visits where id = seed.id(2600);
insert into rn_invoice_lines (distributor_id, invoice_id, product_id, part_no, qty, unit_price)
values (seed.id(2), seed.id(2700), seed.id(2502), 'TR-1', 4, 4.10);
insert into rn_payments (distributor_id, account_id, territory_id, method, amount, received_on)
select seed.id(2), seed.id(2301), seed.id(2012), 'cash', 20, seed.day(3);

insert into rn_stock_locations (id, distributor_id, territory_id, kind, name)
values (seed.id(2612), seed.id(2), seed.id(2012), 'territory', '12');
insert into rn_stock_docs (id, distributor_id, location_id, kind, status, doc_date)
select seed.id(2613), seed.id(2), seed.id(2612), 'count', 'posted', seed.day(5);
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, counted, expected)
values (seed.id(2), seed.id(2612), seed.id(2502), 'TR-1', 24, 'count', seed.id(2613), 24, 0);
insert into rn_special_orders (distributor_id, account_id, part_no, qty, requested_by)
values (seed.id(2), seed.id(2302), 'TR-9', 1, seed.id(2201));
insert into rn_time_off (distributor_id, territory_id, from_date, to_date, requested_by)
select seed.id(2), seed.id(2012), today + 9, today + 9, seed.id(2201) from seed.clock;
insert into rn_week_checkins (distributor_id, territory_id, week_ending, submitted_at)
select seed.id(2), seed.id(2012), week - 7, seed.ago(1) from seed.clock;
insert into rn_account_equipment (distributor_id, account_id, part_no) values (seed.id(2), seed.id(2301), 'TR-PUMP');
insert into rn_history_months (distributor_id, territory_code, dealer_name, year, month, visits, cost)
values (seed.id(2), '12', 'Lantern Auto', 2020, 1, 2, 310);
insert into rn_shop_cards (distributor_id, slot, title) values (seed.id(2), 'newsletter', 'From the ridge');
