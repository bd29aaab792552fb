-- What somebody still needs of a store or a territory that is to be deleted: pairs of a table and its number of rows, such as
-- `[["rn_special_orders", 2]]`. `link`: the column that names it, `account_id` or `territory_id`.
--   - Requests count while they wait, and special orders until they are billed, declined, revoked or turned down.
--   - At a store, signed drafts (`signed_drafts`) and open calls that order something (`open_orders`) count, too. So do documents that a turned-in
--     check-in sheet has counted as sold, though they are void or unsigned by now (`turned_in_sales`).
--   - At a territory, rows that also name a store don't count.
-- Agreements and receipts for machines count only if they are signed. Unsigned ones mean nothing without their machines, and machines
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
