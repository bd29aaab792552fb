-- Sets up a new distributor: the prefix of its document numbers, its time zone, the day on which its weeks end (0 is Sunday), and the usual
-- capabilities of each role, account types and values of tokens. If the distributor is set up already, nothing changes, because an admin may have
-- taken capabilities away since.
create or replace function rn_setup_distributor(p_prefix text, p_timezone text, p_week_ends_on integer) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  distributor uuid := private.my_distributor();
  created boolean;
  granted integer := 0;
  shared integer := 0;
begin
  perform private.check(private.is_admin(), 'Only a distributor admin sets a distributor up.');
  perform private.check(p_prefix ~ '^[A-Z0-9]{2,8}$', 'The prefix is 2 to 8 letters or digits.');
  perform private.check(p_timezone in ('America/Denver', 'America/Phoenix', 'America/Chicago', 'America/New_York', 'America/Los_Angeles',
                                       'America/Anchorage', 'Pacific/Honolulu'), 'Choose a time zone from the list.');
  perform private.check(p_week_ends_on in (5, 6, 0, 4), 'Choose the day the week ends on.');

  insert into rn_distributor_settings as s (distributor_id, document_prefix, timezone, week_ends_on)
  values (distributor, p_prefix, p_timezone, p_week_ends_on)
  on conflict (distributor_id) do update
    set document_prefix = excluded.document_prefix, timezone = excluded.timezone, week_ends_on = excluded.week_ends_on, updated_at = now()
    where s.document_prefix is null;
  created := found;

  if created then
    -- The first check-in sheet of a new territory begins with the week in which the territory was added. Weeks may have ended on another weekday
    -- until now, so for territories of this week, the trigger `territories_10_periods` sets that first day anew. Older ones keep theirs, because
    -- people may have worked there since.
    update territories set periods_began_on = null
    where distributor_id = distributor and periods_began_on > private.today(distributor) - 9;

    insert into rn_role_capabilities (distributor_id, role, capability)
    select distributor, g.role, unnest(g.capabilities)
    from (values
      ('distributor_admin', array['invoice', 'see_all_territories', 'report_all_territories', 'approve_special_order', 'approve_time_off',
        'approve_spiff_change', 'approve_new_account', 'approve_term_change', 'approve_login_request', 'set_quotas', 'build_stock_order',
        'pull_bulk', 'pull_orders', 'verify', 'deliver']),
      ('sales_manager', array['invoice', 'approve_time_off']),
      ('fieldhand', array['invoice']),
      ('warehouse_manager', array['build_stock_order', 'pull_bulk', 'pull_orders', 'verify', 'deliver']),
      ('driver', array['pull_orders', 'deliver'])) g (role, capabilities)
    on conflict do nothing;
    get diagnostics granted = row_count;

    insert into role_capabilities (distributor_id, role, capability)
    values (distributor, 'distributor_admin', 'manage_users'), (distributor, 'distributor_admin', 'manage_groups'),
           (distributor, 'sales_manager', 'manage_users')
    on conflict do nothing;
    get diagnostics shared = row_count;

    insert into rn_account_types (distributor_id, name, sort)
    values (distributor, 'Dealership', 0), (distributor, 'Independent', 1)
    on conflict do nothing;

    insert into rn_spiff_rates (distributor_id, colour, unit_value, payout_type, method, funded_by)
    values (distributor, 'black', 0.50, 'Spiff', 'cash', 'account'), (distributor, 'platinum', 0.50, 'Spiff', 'cash', 'account'),
           (distributor, 'orange', 0.25, 'Spiff', 'cash', 'account'), (distributor, 'green', 0.25, 'Spiff', 'cash', 'account'),
           (distributor, 'red', 1.00, 'Ford', 'card', 'oem'), (distributor, 'blue', 1.00, 'GM', 'card', 'oem')
    on conflict do nothing;
  end if;

  return jsonb_build_object(
    'settings_created', created,
    'prefix', (select document_prefix from rn_distributor_settings where distributor_id = distributor),
    'grants_added', granted + shared);
end $$;
