-- As before, but a day in a mistyped year is refused. It would change the prices of all years.
create or replace function rn_my_account_line_set(p_part_no text, p_additional_parts numeric, p_labor_rate numeric, p_labor_time numeric,
  p_labor_price numeric, p_retail_price numeric, p_effective_from date, p_seen jsonb default null) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store uuid := private.saving_store();
  today date := private.today(private.my_distributor());
  day date := least(p_effective_from, today);
  who text := (select coalesce(name, email) from profiles where id = auth.uid());
  line rn_account_products;
  edits jsonb;
  moved jsonb;
  others jsonb;
  field text;
  reps_figure jsonb;
begin
  perform private.refuse_figure('applies_from', day::text) where day < '1900-01-01';
  perform private.check_figures(p_additional_parts, p_labor_rate, p_labor_time, p_labor_price, p_retail_price);
  select * into line from rn_account_products where account_id = store and part_no = p_part_no for update;
  perform private.check(found, 'That part is not on your shelf.');

  edits := coalesce(line.shop_edits, '{}');
  select coalesce(jsonb_object_agg(key, value), '{}') into moved
  from jsonb_each(jsonb_build_object('additional_parts', p_additional_parts, 'labor_rate', p_labor_rate, 'labor_time', p_labor_time,
                                     'labor_price', p_labor_price, 'retail_price', p_retail_price))
  where value <> to_jsonb(line) -> key and (p_seen is null or p_seen ? key);
  select jsonb_object_agg(key, to_jsonb(line) -> key) into others from jsonb_object_keys(moved) key where not p_seen -> key @> (to_jsonb(line) -> key);
  if others is not null then return jsonb_build_object('others', others); end if;

  if moved <> '{}' then
    -- `shop_edits` marks each figure that the store has changed. The mark keeps the rep's figure (`from`), however often the store changes it, and
    -- goes when that figure is back.
    for field in select jsonb_object_keys(moved) loop
      reps_figure := coalesce(edits -> field -> 'from', to_jsonb(line) -> field);
      edits := case when moved -> field = reps_figure then edits - field
        else edits || jsonb_build_object(field, jsonb_build_object('name', who, 'at', now(), 'from', reps_figure)) end;
    end loop;
    -- Days before today are priced here. From today on, a trigger notes the new prices (`private.shelf_priced`).
    if day < today then
      perform private.lock_prices(store);
      insert into rn_line_prices
      select r.* from rn_line_prices p, jsonb_populate_record(p, jsonb_build_object('effective_from', day, 'written_on', today)) r
      where p.account_id = store and p.part_no = p_part_no and p.effective_from <= day
      order by p.effective_from desc limit 1
      on conflict do nothing;
      update rn_line_prices p set (additional_parts, labor_rate, labor_time, labor_price, retail_price) =
        (select r.additional_parts, r.labor_rate, r.labor_time, r.labor_price, r.retail_price from jsonb_populate_record(p, moved) r)
      where p.account_id = store and p.part_no = p_part_no and p.effective_from >= day;
    end if;
    update rn_account_products l set (additional_parts, labor_rate, labor_time, labor_price, retail_price, shop_edits) =
      (select r.additional_parts, r.labor_rate, r.labor_time, r.labor_price, r.retail_price, nullif(edits, '{}')
       from jsonb_populate_record(l, moved) r)
    where l.id = line.id;
  end if;
  return jsonb_build_object('changed', array(select jsonb_object_keys(moved)), 'edits', nullif(edits, '{}'), 'effective_from', day);
end $$;

-- As before. The week that is named is the one whose check-in sheet has the payment: a sheet that was turned in for several weeks has the name of the
-- last one, and only that can be reopened.
create or replace function private.guard_committed_invoice() returns trigger language plpgsql as $$
declare
  -- The week of the last check-in sheet with a payment on a draft that can no longer change; null if there is none.
  turned_in constant date := (
    select max(coalesce((
      select min(s.week_ending) from rn_week_checkins s
      where s.territory_id = private.sheet_of(p.account_id, p.week_ending) and submitted_at is not null and s.week_ending >= p.week_ending - 3),
      p.week_ending))
    from rn_payments p
    where invoice_id = old.id and old.status = 'draft' and created_at >= old.created_at and moved_from is null and private.is_turned_in(p));
begin
  perform private.check(old.status in ('draft', 'void')
    or old.status = 'ordered' and old.signature is null and not old.signed_on_paper and old.signature_clears = 0 and old.delivered_at is null
      and not exists (select from rn_invoice_lines where invoice_id = old.id),
    'This document has been submitted. Void it instead of deleting it.');
  perform private.check(turned_in is null or private.is_admin(), format(
    'Its payment of the week ending %s is turned in. Reopen that week under Check-in first, or have a distributor admin reopen it.',
    to_char(turned_in, 'MM/DD/YYYY')));
  return old;
end $$;
