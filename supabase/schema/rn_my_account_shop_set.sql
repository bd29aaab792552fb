create or replace function rn_my_account_shop_set(p_labor_cost numeric) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store uuid := private.saving_store();
begin
  perform private.check_figures(p_labor_cost);
  insert into rn_shop_settings (account_id, distributor_id, labor_cost, updated_by)
  values (store, private.my_distributor(), p_labor_cost, auth.uid())
  on conflict (account_id) do update
  set labor_cost = excluded.labor_cost, updated_by = excluded.updated_by, updated_at = excluded.updated_at;
end $$;
