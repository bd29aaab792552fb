-- What people are told: what keeps a store from being deleted, what somebody has left on a territory, what became of a delivery.

-- As before; and what its own login has counted.
create or replace function private.goes_along(link text) returns text[] language sql immutable as $$
  select case link when 'account_id' then '{rn_account_products,rn_account_contacts,rn_account_employees,rn_account_spiff_columns,rn_spiff_rates,
      rn_planned_calls,rn_account_settings,rn_visits,rn_invoices,rn_shop_cpro}'
    else '{accounts,rn_stock_locations,rn_territory_settings,rn_territory_price_lists,rn_territory_counts,rn_calendar_notes}' end::text[] $$;

-- As before; and of the paper for machines only what is signed: any other says nothing without them, and they count themselves.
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

-- Paper for machines has no key to its store, because what is signed outlives it.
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

-- Who of those that run the territory wrote the sheet last: its expenses are theirs.
alter table rn_week_checkins add column kept_by uuid;
create function private.note_keeper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.kept_by := coalesce((select id from private.me where territory_id = new.territory_id), old.kept_by);
  return new;
end $$;
create trigger rn_week_checkins_20_keeper before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.note_keeper();

-- Who can open the territory's sheets, and whether it is theirs to run.
create function private.openers(place uuid) returns table (id uuid, runs boolean)
language sql stable security definer set search_path = public, pg_temp as $$
  select p.id, p.territory_id is not distinct from place
  from profiles p
  where p.distributor_id = private.my_distributor() and p.retired_at is null
    and p.role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'fieldhand')
    and (p.territory_id = place or p.role not in ('sales_manager', 'fieldhand')
      or exists (select from rn_role_capabilities c
                 where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'see_all_territories')
      or exists (select from role_assignments s
                 where s.person_id = p.id and s.role = p.role and s.scope_kind = 'territory' and s.scope_id = place
                   and private.today(p.distributor_id) between s.starts_on and coalesce(s.ends_on, 'infinity'))) $$;

-- What those who have just left a territory (`p_gone`) are owed there, of all that no turned-in sheet claims; everything, where nobody runs it any
-- more. `is_run` says whether somebody does, `shut` who of them can't open its sheets by now.
create function rn_left_by(p_territory uuid, p_gone uuid[]) returns jsonb language sql stable as $$
  with unclaimed as materialized (
    select rn_left_to_claim(p_territory) as says
  ), opener as materialized (
    select * from private.openers(p_territory)
  ), keeper as (
    -- Nobody knows who handed out the cash: whoever has kept the territory's sheets.
    select coalesce(kept_by, submitted_by) = any (p_gone) as is_gone from rn_week_checkins
    where territory_id = p_territory and coalesce(kept_by, submitted_by) is not null order by week_ending desc limit 1
  ), told as (
    select not exists (select from opener where runs) as everything, coalesce((select is_gone from keeper), false) as is_gone
  )
  select jsonb_build_object(
    'is_run', not everything,
    'shut', (select coalesce(jsonb_agg(id), '[]') from unnest(p_gone) id where id not in (select id from opener)),
    'weeks', (
      select coalesce(jsonb_agg(week order by week ->> 'week_ending'), '[]')
      from jsonb_array_elements(says -> 'weeks') week
      join rn_week_checkins c on c.territory_id = p_territory and c.week_ending = (week ->> 'week_ending')::date
      where everything or coalesce(c.kept_by = any (p_gone), is_gone)),
    'cash', case when everything or is_gone then says -> 'cash' else '0' end)
  from unclaimed, told $$;

-- Deliveries that were taken back while a round lasts. Their boxes may be on the truck.
create function rn_deliveries_gone() returns jsonb language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'id', i.id, 'doc_date', i.doc_date, 'ship_to_name', i.ship_to_name, 'territory_id', i.territory_id, 'is_pulled', i.pulled_at is not null,
    'is_carried', coalesce(v.carried_by_rep, false)) order by i.doc_date desc, i.document_no), '[]')
  from rn_invoices i left join rn_visits v on v.id = i.visit_id
  where i.distributor_id = private.my_distributor() and i.status = 'void' and i.ordered_at is not null and i.delivered_at is null
    and i.voided_at > now() - interval '12 hours' and (private.may('deliver') or private.may('pull_orders'))
    and (private.reach() is distinct from 'stores' or i.account_id in (select * from private.worked_accounts())) $$;

-- As before; and in words that hold for a rep, too.
create or replace function private.raise_agreement(store uuid, asked jsonb) returns void language plpgsql as $$
declare
  party constant jsonb := private.party(store);
  state constant text := party ->> 'bill_to_state';
  wording rn_equipment_terms;
begin
  select * into wording from rn_equipment_terms where distributor_id = private.my_distributor() and jurisdiction = state and active;
  perform private.check(wording.id is not null, format('No %s agreement wording yet. A distributor admin sets it on Home, under Equipment.', state));
  perform private.write_rows('rn_equipment_agreements', jsonb_build_array(party || asked || jsonb_build_object(
    'jurisdiction', state, 'terms_id', wording.id, 'terms_title', wording.title, 'terms_body', wording.body)));
end $$;

-- As before; and the document names who has handed it over, as it does at the warehouse.
create or replace function rn_paper(p_id uuid) returns jsonb language plpgsql stable as $$
begin
  perform private.look_into(private.store_of(p_id));
  return (
    select jsonb_build_object(
      'doc', to_jsonb(i) || jsonb_build_object('delivered_by_name', rn_person_name(i.delivered_by))
        || case when private.sees_prices() then '{}' else '{"tax_amount": null}' end::jsonb,
      'lines', (select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_invoice_lines l where invoice_id = i.id),
      'payments', (select coalesce(jsonb_agg(p order by created_at, id), '[]') from rn_payments p where invoice_id = i.id),
      'mark', private.mark(i),
      'call', (
        select jsonb_agg(c order by created_at, id) from (
          select id, kind, product_kind, status, document_no, doc_date, week_ending, customer_po, notes, signed_at, signed_on_paper, received_by,
                 ordered_at, pulled_at, delivered_at, voided_at, created_at, private.mark(d) as mark,
                 to_jsonb(own) as payment, (
                   select coalesce(jsonb_agg(p order by created_at, id), '[]') from rn_payments p
                   where invoice_id = d.id and id is distinct from (own).id) as booked, (
                   select coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty, 'unit_price', unit_price, 'amount', amount) order by sort, id), '[]')
                   from rn_invoice_lines where invoice_id = d.id) as lines
          from rn_invoices d
          left join lateral (
            select p as own from rn_payments p where invoice_id = d.id and not private.is_booked(p) order by created_at, id limit 1) stated on true
          where d.id = i.id or d.visit_id = i.visit_id) c),
      'visit', (select status from rn_visits where id = i.visit_id),
      'store', (
        select jsonb_build_object('pay_method', pay_method, 'terms', terms, 'internal_kind', internal_kind, 'independent', exists (
          select from rn_account_types where id = account_type_id and name ~* 'independent'))
        from rn_account_settings where account_id = i.account_id),
      'last', (
        select paid_by from rn_invoices where account_id = i.account_id and id <> i.id and paid_by is not null
        order by signed_at desc nulls last limit 1),
      'signers', (
        select coalesce(jsonb_agg(jsonb_build_object('name', name, 'kind', kind, 'retired_at', retired_at, 'sort', sort) order by sort), '[]')
        from rn_account_employees where account_id = i.account_id),
      'waiting', (select coalesce(jsonb_agg(w order by created_at, id), '[]') from rn_waiting_money w where account_id = i.account_id),
      'kinds', (
        select coalesce(jsonb_object_agg(id, kind), '{}') from rn_products
        where id in (select product_id from rn_invoice_lines where invoice_id = i.id))
    ) || private.check_van(array[i.id])
    from rn_invoices i where i.id = p_id);
end $$;

call private.guard_figures('rn_week_checkins');
