-- Tells whether the store `p_id` is only a copy of `p_kept`, the store to keep. `alone`: the days of its calls that `p_kept` doesn't have just the
-- same, line by line. `calls` and `kept`: how many calls the two have. Calls on the same days alone don't make a copy. If no call of `p_id` has a
-- line, `calls` is 0, because such calls prove nothing.
-- Lines are compared by their part, note and figures. Their ids and order don't count, nor do figures that follow from others, such as
-- `suggested`.
-- Calls are compared by all that people have typed about them (`private.typed_about`).
create or replace function rn_account_copy(p_id uuid, p_kept uuid) returns jsonb language sql stable as $$
  with calls as materialized (
    select v.account_id, v.visit_date, l.lines, private.typed_about(v) || jsonb_build_object('notes', coalesce(notes, ''), 'lines', l.lines) as says
    from rn_visits v
    cross join lateral (
      select jsonb_agg(line order by line) as lines
      from (
        select to_jsonb(l) - '{id,distributor_id,visit_id,account_id,part_no,product_id,suggested,sort,lost_week,delivered}'::text[] || jsonb_build_object(
          'part', private.part_of(product_id, part_no, distributor_id), 'note', coalesce(note, '')) as line
        from rn_visit_lines l where visit_id = v.id) said) l
    where v.account_id in (p_id, p_kept))
  select jsonb_build_object(
    'calls', case when bool_or(lines is not null) then count(*) else 0 end,
    'kept', (select count(*) from calls where account_id = p_kept),
    'alone', coalesce(jsonb_agg(visit_date order by visit_date) filter (
      where p_kept = p_id or says not in (select says from calls where account_id = p_kept)), '[]'))
  from calls where account_id = p_id $$;
