-- Answers the figures of all territories for the distributor's home page. They are counted with the caller's rights, so everybody counts only what
-- they may read.
create or replace function rn_home_rollup(p_week date, p_today date) returns jsonb language plpgsql stable as $$
begin
  return jsonb_build_object(
    'sheets', (
      select coalesce(jsonb_agg(jsonb_build_object('territory_id', territory_id, 'submitted', submitted_at is not null)), '[]')
      from rn_week_checkins where week_ending = p_week),
    -- What the bank pays out. Payouts in cash are left out, because reps hand them out at the store.
    'spiff_paid', (
      select coalesce(sum(l.paid), 0)
      from rn_spiff_lines l join rn_spiff_runs r on r.id = l.run_id
      where private.counts_in(r.week_ending, p_week) and l.method is distinct from 'cash'),
    'visits', (
      select coalesce(jsonb_agg(v), '[]')
      from (
        select account_id, sum(n) as n, coalesce(sum(n) filter (where status = 'open'), 0) as open
        from rn_account_tallies where kind = 'visit' group by account_id having sum(n) > 0) v),
    'invoices', (
      select coalesce(jsonb_agg(i), '[]')
      from (
        select account_id, status, sum(n) as n
        from rn_account_tallies where kind <> 'visit' group by account_id, status having sum(n) > 0) i),
    'twice', (
      select coalesce(jsonb_agg(t), '[]')
      from (
        select account_id, jsonb_agg(jsonb_build_object('id', id, 'kind', kind, 'document_no', document_no) order by created_at, id) as docs
        from rn_invoices where billed_twice and status <> 'void' group by account_id, visit_id having count(*) > 1) t),
    'equipment', (
      select coalesce(jsonb_agg(e), '[]')
      from (
        select territory_id, account_id, count(*) filter (where removed_on is null) as machines,
               coalesce(sum(cost) filter (where removed_on is null), 0) as cost, count(removed_on) as returned
        from rn_account_equipment where ownership = 'loaned' group by territory_id, account_id) e),
    'locs', (
      select coalesce(jsonb_agg(l), '[]')
      from (select id, territory_id, kind, name, active from rn_stock_locations) l),
    'hand', (
      select coalesce(jsonb_agg(h), '[]')
      from (
        select location_id, count(*) filter (where on_hand > 0) as parts
        from rn_stock_on_hand group by location_id) h),
    'calls', (
      select coalesce(jsonb_agg(c), '[]')
      from (
        select territory_id, count(*) filter (where status = 'planned') as planned, count(*) filter (where status = 'done') as called,
               count(*) filter (where status = 'planned' and planned_on < p_today) as overdue
        from rn_planned_calls group by territory_id) c));
end $$;
