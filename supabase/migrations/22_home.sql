-- What the distributor's home page asks in one go, and the clearing of test data.

-- The figures of every territory, counted with the caller's rights, so that each login counts what it may read.
create function rn_home_rollup(p_week date, p_today date) returns jsonb language plpgsql stable as $$
begin
  return jsonb_build_object(
    'sheets', (
      select coalesce(jsonb_agg(jsonb_build_object('territory_id', territory_id, 'submitted', submitted_at is not null)), '[]')
      from rn_week_checkins where week_ending = p_week),
    -- Cash tokens are claimed back at the shelf and reach no bank.
    'spiff_paid', (
      select coalesce(sum(l.paid), 0)
      from rn_spiff_lines l join rn_spiff_runs r on r.id = l.run_id
      where r.week_ending = p_week and l.method is distinct from 'cash'),
    'visits', (
      select coalesce(jsonb_agg(v), '[]')
      from (select account_id, count(*) as n, count(*) filter (where status = 'open') as open from rn_visits group by account_id) v),
    'invoices', (
      select coalesce(jsonb_agg(i), '[]')
      from (select account_id, status, count(*) as n from rn_invoices group by account_id, status) i),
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
        select location_id, count(*) filter (where on_hand > 0) as parts, count(*) filter (where on_hand <> 0) as counted
        from rn_stock_on_hand group by location_id) h),
    'calls', (
      select coalesce(jsonb_agg(c), '[]')
      from (
        select territory_id, count(*) filter (where status = 'planned') as planned, count(*) filter (where status = 'done') as called,
               count(*) filter (where status = 'planned' and planned_on < p_today) as overdue
        from rn_planned_calls group by territory_id) c));
end $$;

-- Deletes documents of any status with the stock that they moved, in one transaction: a document alone would leave its sale
-- counting against the van. Answers how many there were.
create function rn_purge_documents(p_ids uuid[]) returns integer
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  documents uuid[];
begin
  perform private.check(private.is_admin(), 'Clearing test data is a distributor admin job.');
  documents := array (select id from rn_invoices where id = any (p_ids) and distributor_id = private.my_distributor());
  delete from rn_stock_moves where invoice_id = any (documents);
  delete from rn_invoices where id = any (documents);
  return cardinality(documents);
end $$;
