-- Requests, which wait for somebody's decision: special orders and days off in this file, changes of what is on file in the next one.
-- All kinds are requested, decided, taken back and withdrawn in the same way. The functions for that come first.

-- The columns that all tables of requests have. Each of these tables is made with `like private.request`. Only `private.request_stamp` writes
-- `status`: it follows from the times.
create table private.request (
  id uuid primary key default gen_random_uuid(),
  status text not null default 'requested' check (status in ('requested', 'approved', 'declined', 'fulfilled', 'revoked')),
  requested_by uuid not null,
  raised_by uuid,
  requested_at timestamptz not null default now(),
  approved_at timestamptz,
  approved_by uuid,
  declined_at timestamptz,
  declined_by uuid,
  decline_reason text,
  revoked_at timestamptz,
  revoked_by uuid,
  revoke_reason text,
  updated_at timestamptz not null default now()
);

-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create function private.request_guard() returns trigger language plpgsql as $$
declare
  capability text := tg_argv[0];
  correctable text[] := tg_argv[1];
  brought text[] := tg_argv[2];
  final text := tg_argv[3];
  seen text[] := tg_argv[4];
  sent jsonb := to_jsonb(new);
  stored jsonb := to_jsonb(old);
  act text;
  written text[];
begin
  if not private.from_page() then return new; end if;

  if tg_op = 'INSERT' then
    -- A page can't make a request that is decided already.
    written := brought || '{approved_at,approved_by,declined_at,declined_by,decline_reason,revoked_at,revoked_by,revoke_reason,
      fulfilled_at,fulfilled_by,stock_order_id,loaded_at,van_id,invoiced_at,invoice_id,refused_at,kept}';
    return jsonb_populate_record(new, (select jsonb_object_agg(name, null::text) from unnest(written) name));
  end if;

  select name into act from unnest('{revoked,declined,fulfilled,approved}'::text[]) with ordinality a (name, place)
  where sent ->> (name || '_at') is not null and sent -> (name || '_at') <> stored -> (name || '_at')
  order by place limit 1;

  if act is null then
    -- The database itself writes which document bills a special order. An update that tries to do so is no error, but changes nothing.
    if (sent -> 'invoice_id', sent -> 'invoiced_at') is distinct from (stored -> 'invoice_id', stored -> 'invoiced_at') then return old; end if;
    -- The request was decided meanwhile, or its kind can't be corrected. Then no row comes back, and the page says so.
    if old.status <> 'requested' or correctable = '{}' then return null; end if;
    written := correctable || seen;
  elsif act = 'revoked' then
    perform private.check(private.is_admin(), 'Only a distributor admin takes an approval back.');
    perform private.check(old.status = 'approved', 'There is no approval to take back.');
    perform private.check(final = '', final);
    written := '{revoked_at,revoke_reason}';
  else
    perform private.check(private.may(capability), 'Your role may not decide this kind of request.');
    if act = 'fulfilled' then
      perform private.check(old.status = 'approved', 'Only an approved special order can be marked filled.');
      written := '{fulfilled_at}';
    else
      perform private.check(old.status = 'requested', 'This request has already been decided.');
      if act = 'approved' then
        perform private.check(old.requested_by <> auth.uid(), 'You raised this one, so somebody else has to approve it.');
        written := brought || seen || '{approved_at}';
      else
        written := '{declined_at,decline_reason}';
      end if;
    end if;
  end if;
  -- A decision brings the `updated_at` of the request as the person has read it, because somebody may have corrected it since.
  perform private.check(act is null or new.updated_at = old.updated_at,
    'This request has been changed since you read it. Look at it again, then decide.');
  return jsonb_populate_record(old, (select jsonb_object_agg(name, sent -> name) from unnest(written) name));
end $$;

-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create function private.request_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  me uuid := auth.uid();
  sent jsonb := to_jsonb(new);
begin
  if tg_op = 'INSERT' and sent ? 'account_name' then
    select territory_id, name into new.territory_id, new.account_name from accounts where id = new.account_id;
  end if;
  -- Without a login, the given values stay. So do those of a new row that has an approver already: it's the rest of a special order that was split
  -- (`private.split_special_order`).
  if me is not null and (tg_op = 'UPDATE' or new.approved_by is null) then
    if tg_op = 'INSERT' then new.requested_at := now(); new.raised_by := me; new.updated_at := now(); end if;
    if new.approved_at is distinct from old.approved_at then new.approved_at := now(); new.approved_by := me; end if;
    if new.declined_at is distinct from old.declined_at then new.declined_at := now(); new.declined_by := me; end if;
    if new.revoked_at is distinct from old.revoked_at then new.revoked_at := now(); new.revoked_by := me; end if;
  end if;
  new.status := case
    when new.revoked_at is not null then 'revoked'
    when new.declined_at is not null then 'declined'
    when sent ->> 'fulfilled_at' is not null then 'fulfilled'
    when new.approved_at is not null then 'approved'
    else 'requested' end;
  if tg_op = 'UPDATE' and new is distinct from old then new.updated_at := now(); end if;
  return new;
end $$;

-- Makes the table `request` a table of requests, with the triggers, row rules and indexes that all of these have.
--   asked_for    'store' or 'territory': what a login has to reach for such a request
--   decided_by   the capability that it takes to decide. Everybody who sees a request may try: `private.request_guard` says why not
--   correctable  the columns that can be corrected while a request waits
--   brought      the columns that an approval fills in
--   final        why an approval can't be taken back; empty if it can
--   seen         the columns with the values that a request replaces, as the person who requests or approves has read them
--   colleagues   whether everybody who works the store may withdraw a request, and not only the person who has made it
--   asker        only for special orders: in whose name one may be requested
--   buyers       only for special orders: who else sees all requests of the distributor
--   removes      the name of the row rule for withdrawing
create procedure private.request_table(request text, asked_for text, decided_by text, correctable text default '{}', brought text default '{}',
  final text default '', seen text default '{}', colleagues boolean default false,
  asker text default 'requested_by = (select auth.uid())', buyers text default 'false', removes text default 'removes')
language plpgsql as $$
declare
  tenant text := 'distributor_id = (select private.my_distributor())';
  own text := '(select auth.uid()) in (requested_by, raised_by)';
  reach text := case asked_for
    when 'store' then '(account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts()))'
    else 'territory_id = any ((select private.worked_territories())::uuid[])' end;
  readers text := format('%s and ((select private.is_admin()) or %s or %s or %s)', tenant, own, reach, buyers);
begin
  execute format('create trigger %I before insert or update on %I for each row execute function private.request_guard(%L, %L, %L, %L, %L)',
    request || '_10_guard', request, decided_by, correctable, brought, final, seen);
  execute format('create trigger %I before insert or update on %I for each row execute function private.request_stamp()',
    request || '_20_stamp', request);

  execute format('alter table %I enable row level security', request);
  execute format('create policy reads on %I for select using (%s)', request, readers);
  execute format('create policy changes on %I for update using (%s)', request, readers);
  execute format('create policy adds on %I for insert with check (private.check(%s and %s, %L) and private.check(%s, %L))', request,
    tenant, reach, format('That %s is outside your reach.', asked_for), asker, 'This can only be recorded under your own login.');
  execute format('create policy %I on %I for delete using (%s and ((select private.is_admin()) or status = %L and (%s)))', removes, request,
    tenant, 'requested', case when colleagues then own || ' or ' || reach else own end);

  execute format('create index on %I (distributor_id, updated_at desc)', request);
  execute format('create index on %I (distributor_id) where status = %L', request, 'requested');
end $$;

-- Special orders: a part asked for outside the shelf, from the request to the hand-over

create table rn_special_orders (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid,
  account_id uuid not null references accounts on delete cascade,
  account_name text,
  is_test boolean not null default false,
  product_id uuid references rn_products on delete set null,
  part_no text not null,
  description text,
  qty numeric(12,3) not null check (qty > 0),
  needed_by date,
  note text,
  visit_id uuid references rn_visits on delete set null,
  fulfilled_at timestamptz,
  fulfilled_by uuid,
  stock_order_id uuid references rn_stock_docs on delete set null,
  -- When the part was put on the load ticket of a van.
  loaded_at timestamptz,
  -- The van that the part lies on, or that it was handed over from; else null.
  van_id uuid references rn_stock_locations on delete set null,
  invoiced_at timestamptz,
  invoice_id uuid references rn_invoices on delete set null,
  refused_at timestamptz
);
create index on rn_special_orders (account_id, status);
create index on rn_special_orders (visit_id);
create index on rn_special_orders (stock_order_id);
create index on rn_special_orders (invoice_id);
alter table rn_stock_doc_lines add foreign key (special_order_id) references rn_special_orders on delete set null;

call private.request_table('rn_special_orders', 'store', 'approve_special_order', correctable => '{qty,needed_by,note}', removes => 'rn_so_del_own',
  asker => 'requested_by = (select auth.uid())
    or (select private.is_admin()) and requested_by in (select id from profiles where distributor_id = (select private.my_distributor()))',
  buyers => '(select private.my_role()) = ''warehouse_manager'' or (select private.may(''build_stock_order''))');

create function private.special_order_asker() returns trigger language plpgsql as $$
begin
  if private.from_page() and old.status = 'requested' then
    perform private.check(private.is_admin() or auth.uid() in (old.requested_by, old.raised_by),
      'Only the person who asked or a distributor admin can change this request.');
  end if;
  return new;
end $$;
create trigger rn_so_adjust_guard before update on rn_special_orders
  for each row when ((new.qty, new.needed_by, new.note) is distinct from (old.qty, old.needed_by, old.note))
  execute function private.special_order_asker();

-- Trigger for special orders: notes whether a new one is only a test, and who has marked one as arrived (`fulfilled_by`), and when.
create function private.special_order_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if tg_op = 'INSERT' then
    perform private.check(not exists (select from rn_visits where id = new.visit_id and account_id <> new.account_id),
      'That visit was at another store.');
    new.is_test := exists (select from rn_distributor_settings where distributor_id = new.distributor_id and proving_mode);
  elsif new.fulfilled_at is distinct from old.fulfilled_at and auth.uid() is not null then
    new.fulfilled_at := now();
    new.fulfilled_by := auth.uid();
  end if;
  -- Without a warehouse in the books, a special order arrives on the rep's van.
  if new.fulfilled_at is distinct from old.fulfilled_at and new.van_id is null
    and not exists (select from rn_stock_locations where distributor_id = new.distributor_id and kind = 'warehouse' and active) then
    new.van_id := private.van_of(new.account_id);
  end if;
  return new;
end $$;
create trigger rn_special_orders_15_stamp before insert or update on rn_special_orders
  for each row execute function private.special_order_stamp();

-- Arrived special orders that the customer turns down

create table rn_special_order_turndowns (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid,
  account_id uuid not null references accounts on delete cascade,
  account_name text,
  special_order_id uuid not null references rn_special_orders on delete cascade,
  part_no text,
  qty numeric,
  reason text
);
create index on rn_special_order_turndowns (account_id, status);
create unique index rn_special_order_turndowns_one on rn_special_order_turndowns (special_order_id) where status in ('requested', 'approved');

call private.request_table('rn_special_order_turndowns', 'store', 'approve_special_order',
  final => 'A turned-down special order stays closed. Raise a new request for the part.');

-- Trigger for new requests to turn down a special order: refuses one if the goods have not arrived, and notes the order's store, part and quantity.
create function private.turndown_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  turned_down rn_special_orders;
begin
  select * into turned_down from rn_special_orders where id = new.special_order_id;
  -- A turn-down that is on file already is left to the primary key, whose error tells the page that its first try was saved.
  perform private.check(turned_down.status = 'fulfilled' and turned_down.refused_at is null
    or exists (select from rn_special_order_turndowns where id = new.id),
    'This special order has not arrived, so there is nothing to turn down.');
  new.account_id := turned_down.account_id;
  new.part_no := turned_down.part_no;
  new.qty := turned_down.qty;
  -- If the distributor leaves this decision to the rep, the turn-down is approved at once.
  if exists (select from rn_distributor_settings where distributor_id = new.distributor_id and special_order_turn_down = 'rep') then
    new.approved_at := now();
  end if;
  return new;
end $$;
create function private.turndown_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_special_orders set refused_at = now() where id = new.special_order_id and refused_at is null;
  return null;
end $$;
create trigger rn_special_order_turndowns_15_stamp before insert on rn_special_order_turndowns
  for each row execute function private.turndown_stamp();
create trigger rn_special_order_turndowns_30_close after insert or update on rn_special_order_turndowns
  for each row when (new.status = 'approved') execute function private.turndown_effect();

-- Time off: days asked for on a territory's calendar

create table rn_time_off (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  from_date date not null,
  to_date date not null check (to_date >= from_date),
  reason text
);
create index on rn_time_off (territory_id, from_date);

call private.request_table('rn_time_off', 'territory', 'approve_time_off');
