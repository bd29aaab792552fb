-- Which rows keep a store from being deleted, and which are deleted with it.

-- As before; and a store's counts of repair orders (`rn_shop_cpro`) are deleted with it, too.
create or replace function private.goes_along(link text) returns text[] language sql immutable as $$
  select case link when 'account_id' then '{rn_account_products,rn_account_contacts,rn_account_employees,rn_account_spiff_columns,rn_spiff_rates,
      rn_planned_calls,rn_account_settings,rn_visits,rn_invoices,rn_shop_cpro}'
    else '{accounts,rn_stock_locations,rn_territory_settings,rn_territory_price_lists,rn_territory_counts,rn_calendar_notes}' end::text[] $$;

-- As before; and agreements and receipts for machines count only if they are signed. Unsigned ones mean nothing without their machines, and machines
-- count by themselves.
create or replace function private.still_needed(link text, id uuid) returns jsonb language plpgsql stable as $$
declare
  name text;
  columns text[];
  n integer;
  needed jsonb := '[]';
begin
  for name in select t from private.tables_naming(link) t where t <> all (private.goes_along(link)) loop
    columns := array(select attname from pg_attribute where attrelid = format('public.%I', name)::regclass);
    execute format('select count(*) from %I where %I = $1', name, link)
      || case when link = 'territory_id' and 'account_id' = any (columns) then ' and account_id is null' else '' end
      || case when name = 'rn_special_orders' then ' and invoiced_at is null and refused_at is null and status in (''requested'', ''approved'', ''fulfilled'')'
              when name in ('rn_equipment_agreements', 'rn_equipment_returns') then ' and (signature is not null or signed_on_paper)'
              when 'requested_at' = any (columns) then ' and status = ''requested''' else '' end
      into n using id;
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array(name, n)); end if;
  end loop;
  if link = 'account_id' then
    select count(*) into n from rn_invoices where account_id = $2 and status = 'draft' and (signature is not null or signed_on_paper);
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array('signed_drafts', n)); end if;
    select count(*) into n from rn_visits v
    where v.account_id = $2 and v.status = 'open' and exists (select from rn_visit_lines where visit_id = v.id and ordered > 0);
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array('open_orders', n)); end if;
    select count(*) into n from rn_invoices where account_id = $2 and off_week is not null;
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array('turned_in_sales', n)); end if;
  end if;
  return needed;
end $$;

-- Trigger that deletes the unsigned agreements and receipts of a store that was deleted, if they have no machines. No foreign key can do that,
-- because signed ones outlive the store.
create function private.drop_empty_paper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from rn_equipment_agreements p where account_id = old.id and signature is null and not signed_on_paper
    and not exists (select from rn_account_equipment where agreement_id = p.id);
  delete from rn_equipment_returns p where account_id = old.id and signature is null and not signed_on_paper
    and not exists (select from rn_account_equipment where return_id = p.id);
  return null;
end $$;
create trigger rn_accounts_30_paper after delete on accounts for each row execute function private.drop_empty_paper();
