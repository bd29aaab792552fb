-- The version of the history (the sales of earlier years) as far as the caller may read it; null if the distributor has none. A device reads the
-- history again if this differs from the version of its copy. The caller's rights are part of it: once a login has lost a territory, or may not see
-- prices any more, its older copy is not used.
create or replace function rn_history_version() returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select l.version || '.' || md5(concat_ws('|', private.my_role(), rn_can('report_all_territories'),
    (select string_agg(t::text, ',' order by t) from unnest(private.my_territories()) t),
    (select string_agg(a::text, ',' order by a) from private.my_accounts() a),
    (select string_agg(s.account_id || s.segment, ',' order by s.account_id) from private.segments() s),
    case when not private.sees_prices() then 'no prices' end))
  from rn_history_loads l where l.distributor_id = private.my_distributor() $$;
