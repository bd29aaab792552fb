-- All requests that wait for a decision, with what is asked for in words (`summary`). `stands`: the values that the request would replace, as they
-- are now; an approval sends them along. `since`: what these values were when the request was made, in words, if they have changed.
create or replace view rn_open_requests with (security_invoker = true) as
select id, 'special_order' as kind, distributor_id, territory_id, account_name,
       private.joined(' — ', trim_scale(qty) || ' × ' || part_no, description) as summary, needed_by, requested_at, requested_by, updated_at,
       null::jsonb as stands, null::text as since
from rn_special_orders where status = 'requested'
union all
select id, 'turn_down', distributor_id, territory_id, account_name,
       private.joined(' — ', trim_scale(qty) || ' × ' || part_no || ' turned down', reason), null, requested_at, requested_by, updated_at, null, null
from rn_special_order_turndowns where status = 'requested'
union all
select id, 'time_off', distributor_id, territory_id, null,
       private.joined(' · ', private.joined(' – ', to_char(from_date, 'MM/DD/YYYY'), to_char(nullif(to_date, from_date), 'MM/DD/YYYY')), reason),
       null, requested_at, requested_by, updated_at, null, null
from rn_time_off where status = 'requested'
union all
select r.id, 'spiff_change', r.distributor_id, r.territory_id, r.account_name,
       private.joined(' · ', r.part_no, coalesce(private.joined(' · ', private.figure_change('advisor', s.old_advisor, s.new_advisor),
         private.figure_change('tech', s.old_tech, s.new_tech), private.figure_change('alt', s.old_alt, s.new_alt)), 'no change')),
       null, r.requested_at, r.requested_by, r.updated_at,
       jsonb_build_object('old_advisor', s.old_advisor, 'old_tech', s.old_tech, 'old_alt', s.old_alt), private.set_since(r, s)
from rn_spiff_changes r cross join lateral private.as_it_stands(r) s where r.status = 'requested'
union all
select r.id, 'token_change', r.distributor_id, r.territory_id, r.account_name,
       case when r.colour in ('black', 'platinum') then 'black/platinum' when r.colour in ('orange', 'green') then 'orange/green' else r.colour end
       || ' tokens ' || private.money(s.old_value) || ' → ' || private.money(s.new_value), null, r.requested_at, r.requested_by, r.updated_at,
       jsonb_build_object('old_value', s.old_value), private.set_since(r, s)
from rn_token_changes r cross join lateral private.as_it_stands(r) s where r.status = 'requested'
union all
select r.id, 'term_change', r.distributor_id, r.territory_id, r.account_name,
       'terms ' || coalesce(private.joined('', s.old_terms), '(none)') || ' → ' || coalesce(private.joined('', s.new_terms), '(none)'),
       null, r.requested_at, r.requested_by, r.updated_at, jsonb_build_object('old_terms', s.old_terms), private.set_since(r, s)
from rn_term_changes r cross join lateral private.as_it_stands(r) s where r.status = 'requested'
union all
select id, 'new_account', distributor_id, territory_id, name,
       coalesce(private.joined(' · ', private.joined(', ', settings ->> 'address', settings ->> 'city', settings ->> 'state'),
                               'terms ' || private.joined('', settings ->> 'terms')), 'name only'), null, requested_at, requested_by, updated_at, null, null
from rn_account_requests where status = 'requested'
union all
select id, 'login_request', distributor_id, territory_id, account_name,
       case role when 'manager' then 'Account manager' when 'advisor' then 'Advisor' else 'Parts' end || ' login for ' || email,
       null, requested_at, requested_by, updated_at, null, null
from rn_login_requests where status = 'requested';
