-- The shelf of a store, and what each line on it costs and sells at.

-- The shelves of all stores: a row for each store and part. `sort` follows the rep's way along the shelf. `active` is false for a part that the store
-- doesn't stock for now: it is off the count sheet then, but keeps its stock level and its prices.
create table rn_account_products (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  part_no text not null,
  product_id uuid references rn_products on delete set null,
  par numeric,
  service_label text,
  advisor_incentive numeric,
  tech_incentive numeric,
  alt_incentive numeric,
  container_incentive numeric(12, 2),
  additional_parts numeric(12, 2),
  labor_time numeric,
  size_gallons numeric,
  qts_per_service numeric,
  retail_price numeric(12, 2),
  labor_price numeric(12, 2),
  labor_rate numeric,
  markup numeric,
  in_revenue boolean not null default true,
  active boolean not null default true,
  source text not null default 'card' check (source in ('card', 'manual', 'visit')),
  shop_edits jsonb,
  sort integer not null default 0,
  updated_at timestamptz,
  unique (account_id, part_no)
);
create index on rn_account_products (distributor_id, private.part_name(null, part_no));

alter table rn_account_products enable row level security;
call private.store_workers_write('rn_account_products');
-- A shelf line can't move to another store. A request to change its incentives goes by the line: approved after the move, it would change them at a
-- store that it wasn't made for.
create trigger rn_account_products_10_store before update of account_id on rn_account_products for each row
  when (private.from_page()) execute function private.keep_store('This part is on another store''s shelf.');

-- Whether a save comes too late, because what is on file was saved after it. `sent` and `stands`: when each of them was saved, by its device's clock.
-- A time on file that lies more than five minutes in the future doesn't count: a device whose clock runs ahead would otherwise keep everybody's later
-- saves out.
create function private.is_overtaken(sent timestamptz, stands timestamptz) returns boolean
language sql stable parallel safe as $$
  select sent < stands and stands <= now() + interval '5 minutes' $$;

-- Trigger for updates that are older than the shelf line: they change nothing. What a rep changes on the shelf during a call is sent together with
-- the call, and this can be days later.
create function private.keep_later_shelf() returns trigger language plpgsql as $$
begin
  return old;
end $$;
create trigger rn_account_products_11_late before update on rn_account_products for each row
  when (private.from_page() and private.is_overtaken(new.updated_at, old.updated_at)) execute function private.keep_later_shelf();

-- If the distributor wants changes of incentives approved, and this login can't approve them, a save leaves the three incentives of a shelf line as
-- they are. The other columns are written. The save is not refused, because a page also sends incentives that nobody has touched: if one was approved
-- in the meantime, the whole shelf would fail.
-- A part that comes back to the shelf gets the incentives that it had there last, also if its number is written in another way. So does a line that
-- is changed to another part. A new line whose part was never there gets those that the page sends.
create function private.keep_incentives() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stand numeric[] := case tg_op when 'UPDATE' then array[old.advisor_incentive, old.tech_incentive, old.alt_incentive] end;
begin
  if (select spiff_approval from rn_distributor_settings where distributor_id = new.distributor_id) is not true
    or private.may('approve_spiff_change') then return new; end if;
  if tg_op = 'INSERT' or (new.part_no, new.product_id) is distinct from (old.part_no, old.product_id) then
    stand := coalesce((
      select array[advisor_incentive, tech_incentive, alt_incentive] from rn_line_prices
      where account_id = new.account_id
        and private.part_of(product_id, part_no, distributor_id) = private.part_of(new.product_id, new.part_no, new.distributor_id)
      order by effective_from desc, part_no = new.part_no desc limit 1), stand);
  end if;
  if stand is not null then
    new.advisor_incentive := stand[1]; new.tech_incentive := stand[2]; new.alt_incentive := stand[3];
  end if;
  return new;
end $$;
create trigger rn_sc_gate before update of advisor_incentive, tech_incentive, alt_incentive, part_no, product_id on rn_account_products for each row
  when (private.from_page() and (new.advisor_incentive, new.tech_incentive, new.alt_incentive, new.part_no, new.product_id)
    is distinct from (old.advisor_incentive, old.tech_incentive, old.alt_incentive, old.part_no, old.product_id))
  execute function private.keep_incentives();
create trigger rn_sc_gate_new before insert on rn_account_products for each row
  when (private.from_page()) execute function private.keep_incentives();

-- Gives the shelf lines with these part numbers the product that each number means now, because lines are priced by their product. If a number means
-- no product any more, its lines keep the product that they have, because that has only been renumbered.
create function private.link_lines(distributor uuid, numbers text[]) returns void language plpgsql as $$
begin
  with known as materialized (select w.part_no, p.id from unnest(numbers) w (part_no), private.product_of(w.part_no, distributor) p)
  update rn_account_products l set product_id = known.id from known
  where l.distributor_id = distributor and l.part_no = known.part_no and l.product_id is distinct from known.id;
end $$;

-- Renumbers shelf lines whose part number was taken by a new product: they get the number of their own product, so that they stay with it. A line is
-- left out if its store already has another one for this product.
create function private.keep_lines(distributor uuid, numbers text[]) returns void language plpgsql as $$
begin
  with known as materialized (select w.part_no, p.id from unnest(numbers) w (part_no), private.product_of(w.part_no, distributor) p)
  update rn_account_products l set part_no = p.part_no from known, rn_products p
  where l.distributor_id = distributor and l.part_no = known.part_no and p.id = l.product_id and p.id <> known.id
    and not exists (
      select from rn_account_products o where o.account_id = l.account_id and o.id <> l.id and (o.product_id = p.id or o.part_no = p.part_no));
end $$;

-- Gives shelf lines the right product after products were added, deleted or renumbered: the part number of a line may mean another one then.
create function private.resolve_shelves() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  spelled rn_products[];
  distributor uuid;
  numbers text[];
begin
  if tg_op = 'INSERT' then spelled := array(select p from written p);
  elsif tg_op = 'DELETE' then spelled := array(select p from was p);
  else
    spelled := array(select p from written n join was w using (id), lateral (values (n), (w)) v (p)
                     where (n.part_no, n.part_short) is distinct from (w.part_no, w.part_short));
  end if;
  for distributor in select distinct distributor_id from unnest(spelled) loop
    numbers := array(
      select distinct part_no from rn_account_products
      where distributor_id = distributor and private.part_name(null, part_no) = any (array(
        select private.part_name(null, written) from unnest(spelled) p, lateral (values (p.part_no), (p.part_short)) v (written)
        where p.distributor_id = distributor)));
    -- `private.keep_lines` goes by the product that a line has. So it has to run before `private.link_lines`, which may give the line another one.
    if tg_op = 'INSERT' then perform private.keep_lines(distributor, numbers);
    elsif tg_op = 'UPDATE' then
      -- An import changes products and adds new ones in one statement, and this trigger is called for the changed ones first. Numbers that mean a new
      -- product now are left for the second call, which begins with `private.keep_lines`. A product is new if this transaction has written it, and it
      -- is not among the changed ones (`was`).
      numbers := array(
        select number from unnest(numbers) number where not exists (
          select from rn_products p where p.id in (select id from private.product_of(number, distributor))
            and p.xmin = pg_current_xact_id()::xid and p.id not in (select id from was)));
    end if;
    perform private.link_lines(distributor, numbers);
  end loop;
  return null;
end $$;
create trigger rn_products_40_shelves after insert on rn_products referencing new table as written
  for each statement execute function private.resolve_shelves();
create trigger rn_products_41_shelves after update on rn_products referencing old table as was new table as written
  for each statement execute function private.resolve_shelves();
create trigger rn_products_42_shelves after delete on rn_products referencing old table as was
  for each statement execute function private.resolve_shelves();

-- Gives shelf lines the product that their part number means, if they are new or were changed to another number or product. What the page has sent
-- may be out of date: a product may have been added or renumbered since the page has read the catalogue.
create function private.resolve_lines() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  lines uuid[];
  distributor uuid;
begin
  if tg_op = 'INSERT' then
    lines := array(select id from written);
  else
    lines := array(select n.id from written n join was w on w.id = n.id where (n.product_id, n.part_no) is distinct from (w.product_id, w.part_no));
  end if;
  if lines = '{}' then return null; end if;
  for distributor in select distinct distributor_id from written loop
    perform private.link_lines(distributor, array(select distinct part_no from written where id = any (lines) and distributor_id = distributor));
  end loop;
  return null;
end $$;
create trigger rn_account_products_20_product after insert on rn_account_products
  referencing new table as written for each statement execute function private.resolve_lines();
create trigger rn_account_products_21_product after update on rn_account_products
  referencing old table as was new table as written for each statement execute function private.resolve_lines();

-- What a shelf line costs and sells at, for each service and each container. The accounts page computes the same figures while somebody types, in
-- `accounts/shelf/pricing.ts`: whoever changes one has to change the other.
--   markup, labor_rate  the line's own or, without one, the default
--   is_withheld         whether the reader may not see the cost. Then the retail price is only answered if somebody has typed it
-- A figure that can't be known is null. Only the incentive for a container is rounded, because it is billed.
-- Multiply before you divide: a third times three comes out below one, and could be rounded down by a cent. `offset 0` has Postgres compute the
-- retail price once, and not for each figure that needs it.
create function rn_line_figures(cost numeric, size_gallons numeric, qts_per_service numeric, advisor numeric, tech numeric, alt numeric,
  container_incentive numeric, additional_parts numeric, retail_price numeric, markup numeric,
  labor_time numeric, labor_rate numeric, labor_price numeric, is_withheld boolean default false)
returns table (services_per_container numeric, incentive_per_container numeric, incentive_per_service numeric, cost_per_service numeric,
  cost_with_incentives numeric, container_cost_with_incentives numeric, retail_parts numeric, markup_in_force numeric, labor_charge numeric,
  labor_rate_in_force numeric, total_service numeric, revenue_per_container numeric)
language sql immutable as $$
  select s.services, i.billed, i.a_service, c.a_service, c.basis, cost + coalesce(i.billed, 0), r.retail,
    case when cost is null then null when retail_price is null then markup when c.basis > 0 then (retail_price - c.basis) / c.basis end,
    w.charge,
    case when labor_price is null then labor_rate when labor_time > 0 then labor_price / labor_time end,
    t.a_service, t.a_service * s.held / s.used
  from (select case when coalesce(advisor, tech, alt) is not null then coalesce(advisor, 0) + coalesce(tech, 0) + coalesce(alt, 0) end as pot,
               case when size_gallons > 0 and qts_per_service > 0 then size_gallons * 4 / qts_per_service end as services,
               case when size_gallons > 0 and qts_per_service > 0 then size_gallons * 4 else 1 end as held,
               case when size_gallons > 0 and qts_per_service > 0 then qts_per_service else 1 end as used) s,
  lateral (select coalesce(container_incentive, round(s.pot * s.held / s.used, 2)) as billed) b,
  lateral (select b.billed, b.billed * s.used / s.held as a_service) i,
  lateral (select cost * case when qts_per_service > 0 then qts_per_service else 1 end / greatest(coalesce(size_gallons, 0) * 4, 1) as a_service) p,
  lateral (select p.a_service, p.a_service + coalesce(i.a_service, 0) as basis) c,
  lateral (select case when cost is not null then coalesce(retail_price, c.basis * (1 + markup))
                       when is_withheld then retail_price end as retail offset 0) r,
  lateral (select coalesce(labor_price, labor_time * labor_rate) as charge) w,
  lateral (select case when is_withheld and r.retail is null then null
             when coalesce(r.retail, w.charge, additional_parts) is not null
             then coalesce(r.retail, 0) + coalesce(additional_parts, 0) + coalesce(w.charge, 0) end as a_service) t $$;

-- What each active shelf line costs and sells at today: one row for each store and part. `private.my_price_lists()` is read in a join, next to the
-- day. With a subquery among its arguments, `rn_line_figures` would be called line by line, which takes ten times as long.
create view rn_account_pricing with (security_invoker = true) as
select l.account_id, l.part_no, l.product_id, c.price as container_cost, f.*
from rn_account_products l
join (select id, private.today(id) as today, private.my_price_lists() as lists from distributors offset 0) d on d.id = l.distributor_id
left join rn_account_settings a on a.account_id = l.account_id
left join rn_distributor_settings s on s.distributor_id = l.distributor_id
left join lateral (select i.price from rn_price_list_items i
                   where i.price_list_id = a.price_list_id and i.product_id = l.product_id and i.effective_from <= d.today
                   order by i.effective_from desc limit 1) c on true
cross join lateral rn_line_figures(c.price, l.size_gallons, l.qts_per_service, l.advisor_incentive, l.tech_incentive, l.alt_incentive,
  l.container_incentive, l.additional_parts, l.retail_price, coalesce(l.markup, a.markup, s.default_markup, 0.67), l.labor_time,
  coalesce(l.labor_rate, a.labor_rate), l.labor_price, (a.price_list_id = any (d.lists)) is false) f
where l.active;

-- Saves what a count sheet has changed on its store's shelf. The sheet may have been opened long ago, so only these changes are written.
--   levels   lines of the shelf, each with its stock level `par`. They also have `active` if the sheet takes the part off the shelf or back onto it.
--            Without it, a part that has left the shelf since stays off
--   joining  parts that the sheet adds to the shelf. If somebody else has added one meanwhile, it keeps its label and its place there, and its stock
--            level unless the sheet names one
-- Answers `shelf`: the lines of the added parts. If something is refused, nothing is written here, but the call with which it came is saved all the
-- same. Then this answers `unshelved`: `of` is the parameter that was refused, and `why` the reason.
create function private.save_shelf(levels jsonb, joining jsonb) returns jsonb language plpgsql as $$
declare
  step text := 'levels';
  written int;
begin
  -- Two calls at a store may change the same lines in different orders. Without this lock, each could wait for the other.
  perform pg_advisory_xact_lock(hashtextextended('shelf ' || private.this_store(), 0)) where levels <> '[]' or joining <> '[]';
  update rn_account_products p set par = l.par, active = coalesce(l.active, p.active), updated_at = l.updated_at
  from jsonb_populate_recordset(null::rn_account_products, levels) l where l.id = p.id;
  get diagnostics written = row_count;
  perform private.check(written = (select count(*) from rn_account_products where id in (select (l ->> 'id')::uuid from jsonb_array_elements(levels) l)),
    'this login may not change this');
  step := 'joining';
  joining := (
    select jsonb_agg(j || jsonb_build_object('account_id', store) || coalesce((
      select jsonb_build_object('par', coalesce((j ->> 'par')::numeric, par), 'service_label', service_label, 'sort', sort)
      from rn_account_products p where account_id = store and p.part_no = j ->> 'part_no' and active), '{}'))
    from jsonb_array_elements(joining) j cross join lateral (select private.standing_store((j ->> 'account_id')::uuid) as store) s);
  perform private.write_rows('rn_account_products', joining, 'account_id, part_no');
  return jsonb_build_object('shelf', (
    select coalesce(jsonb_agg(jsonb_build_object('id', p.id, 'part_no', p.part_no)), '[]')
    from jsonb_populate_recordset(null::rn_account_products, joining) j join rn_account_products p using (account_id, part_no)));
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  return jsonb_build_object('unshelved', jsonb_build_object('of', step, 'why', sqlerrm));
end $$;
