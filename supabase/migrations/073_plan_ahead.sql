-- As before. Also deletes repeating calls that a store's settings no longer ask for, as opening the calendar does. Calls that somebody has put on their
-- day by hand stay.
create or replace function rn_plan_ahead(p_territory uuid, p_today date) returns integer
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  today constant date := case when abs(p_today - current_date) > 1 then current_date else p_today end;
  buys constant boolean := private.may('build_stock_order')
    and exists (select from territories where id = p_territory and distributor_id = private.my_distributor());
  written integer;
begin
  perform private.hold();
  insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on, rule_date, created_by)
  select a.distributor_id, a.territory_id, a.id, due, due, auth.uid()
  from accounts a
  join rn_account_settings s on s.account_id = a.id and s.call_frequency_weeks > 0 and s.call_dow is not null
  cross join lateral (
    select s.call_anchor + n * 7 * s.call_frequency_weeks as due
    from generate_series(greatest(0, ceil((today - s.call_anchor) / (7.0 * s.call_frequency_weeks)))::integer,
      floor((today + 84 - s.call_anchor) / (7.0 * s.call_frequency_weeks))::integer) n) d
  where a.territory_id = p_territory and a.archived_at is null
    and (buys or p_territory = any ((select private.worked_territories())::uuid[]) and a.id in (select * from private.worked_accounts()))
    and not exists (select from rn_planned_calls where account_id = a.id and due in (planned_on, rule_date))
  -- Everybody writes the calls in this order: otherwise two people who plan at once could block each other. The lock keeps a store on its territory
  -- until its calls are written; if it is moved after that, they go along.
  order by a.id, due
  for share of a
  on conflict (account_id, planned_on) do nothing;
  get diagnostics written = row_count;
  delete from rn_planned_calls where id in (
    select c.id from rn_planned_calls c join accounts a on a.id = c.account_id join rn_account_settings s on s.account_id = a.id
    where a.territory_id = p_territory and a.archived_at is null
      and (buys or p_territory = any ((select private.worked_territories())::uuid[]) and a.id in (select * from private.worked_accounts()))
      and status = 'planned' and not pinned and visit_id is null and planned_on >= today and rule_date is not null
      -- Calls before the day from which the series runs are left over from an earlier frequency, and stay.
      and case when s.call_frequency_weeks > 0
          then rule_date > s.call_anchor and (rule_date - s.call_anchor) % (7 * s.call_frequency_weeks) <> 0 else true end
    order by c.id for update of c);
  return written;
end $$;
