-- A row that somebody has deleted is only made again by a person who knows that it was deleted.

-- Whether any of the new rows in `made`, for the table `rows_of`, belongs to something that was deleted: a store, a territory, a price list. Whether
-- the caller may write the rows is left to the row rules.
create function private.is_left_over(rows_of text, made jsonb) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  owner record;
  is_gone boolean;
begin
  for owner in
    select k.confrelid::regclass as rows_of, a.attname as link
    from pg_constraint k, unnest(k.conkey, k.confkey) pair (own, theirs)
    join pg_attribute a on a.attnum = own
    join pg_attribute id on id.attnum = theirs and id.attname = 'id'
    where k.conrelid = quote_ident(is_left_over.rows_of)::regclass and k.contype = 'f' and k.confdeltype = 'c'
      and a.attrelid = k.conrelid and id.attrelid = k.confrelid
  loop
    execute format('select exists (select from jsonb_array_elements($1) one
                      where one ->> %1$L is not null and not exists (select from %2$s where id = (one ->> %1$L)::uuid))', owner.link, owner.rows_of)
    into is_gone using made;
    if is_gone then return true; end if;
  end loop;
  return false;
end $$;

-- Saves the rows behind a form. Only fields that were changed there are written, so two people who work on one row both keep what they have typed. If
-- somebody else has changed one of the same fields meanwhile, nothing is written, and `others` answers these fields as they stand now.
-- Otherwise it answers the `rows` as they are now. `refused`: the caller may not change one of them. `deleted`: nothing was written, because a row is
-- gone, or what it belongs to.
-- Tables with a column `status`, such as calls, documents and requests, are refused: they have functions of their own.
-- Each row in `p_rows` has
--   key       the columns that find the row
--   changes   the fields to write
--   seen      the states in which these fields may be on file, as far as the page knows: several if an earlier save got no answer
--   there     whether the form has shown the row. If it is gone, somebody else has deleted it, and `others` has it with an empty `field`
--   rest      what else a new row needs, to make it if it isn't on file. Without `rest`, no row is made
--   gone      only in rows that are to be deleted
create or replace function rn_rows_save(p_table text, p_rows jsonb) returns jsonb language plpgsql as $$
declare
  keys constant text := (select string_agg(quote_ident(key), ', ') from jsonb_object_keys(p_rows #> '{0,key}') key);
  its constant text := format('(%s) = (select %1$s from jsonb_populate_record(null::%I, $1 -> ''key''))', keys, p_table);
  is_dated constant boolean := exists (select from pg_attribute where attrelid = quote_ident(p_table)::regclass and attname = 'updated_at');
  -- Forms trim what is typed, so these characters don't count when values are compared.
  blanks constant text := E' \t\r\n';
  sent jsonb;
  stands jsonb;
  typed jsonb;
  seen jsonb;
  names text;
  others jsonb := '[]';
  made jsonb := '[]';
  written jsonb := '[]';
  refused boolean := false;
begin
  perform private.check(exists (
    select from pg_class c where oid = to_regclass('public.' || quote_ident(p_table)) and relkind = 'r'
      and not exists (select from pg_attribute where attrelid = c.oid and attname = 'status')), 'No form writes to "' || p_table || '".');
  -- Saves to this table take turns. Locking the rows would not be enough: some may not be on file yet.
  perform pg_advisory_xact_lock(hashtextextended(p_table || private.my_distributor(), 0));
  for sent in select * from jsonb_array_elements(p_rows) loop
    -- The values as the columns hold them: otherwise a price of 9.5 would differ from 9.50.
    execute format('select to_jsonb(jsonb_populate_record(null::%1$I, $1 -> ''changes'')),
                           (select jsonb_agg(to_jsonb(s)) from jsonb_populate_recordset(null::%1$I, $1 -> ''seen'') s)', p_table)
    into typed, seen using sent;
    execute format('select to_jsonb(f) from %1$I f where %2$s for no key update', p_table, its) into stands using sent;
    -- The lock above doesn't find a row that the caller may read, but not change.
    if stands is null then execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent; end if;
    if stands is null then
      continue when sent ? 'gone';
      if not sent ? 'rest' then return '{"deleted": true}'; end if;
      made := made || ((sent -> 'rest') || (sent -> 'key'));
      -- Pages of version 1.0.0 don't send `there`. They have shown the row if its key has an `id`, and if no state in `seen` is empty.
      others := others || (
        select coalesce(jsonb_agg(jsonb_build_object('key', sent -> 'key', 'field', field)), '[]')
        from jsonb_object_keys(case when sent ? 'there' then '{"": null}' else sent #> '{seen,0}' end) field
        where coalesce((sent ->> 'there')::boolean,
          sent -> 'key' ? 'id' and not exists (select from jsonb_array_elements(seen) one where jsonb_strip_nulls(one) = '{}')));
      continue;
    end if;
    others := others || (
      select coalesce(jsonb_agg(jsonb_build_object('key', sent -> 'key', 'field', field, 'stands', stands -> field)), '[]')
      from jsonb_object_keys(sent #> '{seen,0}') field
      -- Somebody else has changed a field if it has neither the typed value nor one that the page knows of. An empty column is a JSON null here, so
      -- `<>` compares it like any other value.
      where (sent ? 'gone' or stands -> field <> typed -> field) and not exists (
        select from jsonb_array_elements(seen) one
        where one -> field = stands -> field
          or translate(coalesce(one ->> field, ''), blanks, '') = translate(coalesce(stands ->> field, ''), blanks, '')
          -- A form shows an empty column as a box without a tick, or as 0.
          or stands ->> field is null and one ->> field ~ '^(false|[0.]+)$'));
  end loop;
  if made <> '[]' and private.is_left_over(p_table, made) then return '{"deleted": true}'; end if;
  if others <> '[]' then return jsonb_build_object('others', others); end if;

  for sent in select * from jsonb_array_elements(p_rows) loop
    if sent ? 'gone' then
      execute format('delete from %1$I f where %2$s', p_table, its) using sent;
      execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent;
      refused := refused or stands is not null;
      continue;
    end if;
    names := (select string_agg(quote_ident(name), ', ') from jsonb_object_keys(sent -> 'changes') name);
    stands := null;
    -- `now()` is when this save began. It may have waited for one that began later, and `updated_at` must not go back.
    if names is not null then
      execute format('update %1$I f set (%2$s) = (select %2$s from jsonb_populate_record(null::%1$I, $1 -> ''changes'')) %3$s
                      where %4$s returning to_jsonb(f)',
        p_table, names, case when is_dated then ', updated_at = greatest(now(), f.updated_at)' end, its) into stands using sent;
    end if;
    if stands is null then
      execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent;
      refused := refused or stands is not null and names is not null;
    end if;
    if stands is null then
      sent := (sent -> 'rest') || (sent -> 'changes') || (sent -> 'key') || case when is_dated then '{"updated_at": "now"}' else '{}' end::jsonb;
      names := (select string_agg(quote_ident(name), ', ') from jsonb_object_keys(sent) name);
      execute format('insert into %1$I as f (%2$s) select %2$s from jsonb_populate_record(null::%1$I, $1) returning to_jsonb(f)',
        p_table, names) into stands using sent;
    end if;
    written := written || stands;
  end loop;
  return jsonb_build_object('rows', written, 'refused', refused);
end $$;

-- A part in a kit belongs to the kit's distributor. A new one comes last in the kit's list, unless it has a `position`.
create or replace function private.follow_kit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.distributor_id := coalesce((select distributor_id from rn_products where id = new.parent_id), new.distributor_id);
  new.position := coalesce(new.position, (select max(position) + 1 from rn_product_components where parent_id = new.parent_id), 0);
  return new;
end $$;

-- A product is a kit (`is_kit`) as long as it contains parts. The database writes that: if two people change the contents at once, neither of their
-- pages knows whether any are left.
create function private.tell_kit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  kit constant uuid := coalesce(new.parent_id, old.parent_id);
  has_parts constant boolean := exists (select from rn_product_components where parent_id = kit);
begin
  if exists (select from rn_products where id = kit and is_kit <> has_parts) then
    update rn_products set is_kit = has_parts where id = kit;
  end if;
  return null;
end $$;
create trigger rn_product_components_30_kit after insert or delete on rn_product_components
  for each row execute function private.tell_kit();

-- Begins an act: locks what decides about it, until it is over. The login keeps its rights, the store stays on its territory, and that territory's
-- weeks stay open or closed. Somebody who wants to change one of these waits, but other acts don't.
-- Without a store, or at one on no territory, the distributor is locked in place of the weeks. Somebody who deletes a product waits for all acts
-- (`private.await_presses`).
-- Each act calls this before it locks anything else. Functions that only read can't call it, because they may not lock anything.
create or replace function private.hold(store uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
begin
  perform from profiles where id = auth.uid() for share;
  select territory_id into place from accounts where id = private.standing_store(store) for share;
  -- While this waited, the store may have been deleted as the copy of another one: then the one that was kept is locked.
  if not found then select territory_id into place from accounts where id = private.standing_store(store) for share; end if;
  -- The lock on a territory's weeks is called `cash`. Whoever changes the weeks, or deletes a product, takes it by the same name.
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || coalesce(place, private.my_distributor()), 0));
end $$;

create or replace function private.await_presses() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform pg_advisory_xact_lock(hashtextextended('cash ' || private.my_distributor(), 0));
  perform pg_advisory_xact_lock(hashtextextended('cash ' || id, 0))
  from (select id from territories where distributor_id = private.my_distributor() order by id) t;
  return null;
end $$;

-- Whether there is no row with the id `one` in a table, not even one that the caller can't read. False if `one` is null.
create function private.is_deleted(rows_of regclass, one uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  execute format('select $1 where not exists (select from %s where id = $1)', rows_of) into one using one;
  return one is not null;
end $$;

-- Begins an act at a store: locks what decides about it (`private.hold`), and lets row rules ask about this store only (`private.this_store`).
-- Refuses if the store was deleted.
-- If it was deleted as the copy of another store, the act is at the store that was kept: devices may still hold work for the copy.
create or replace function private.enter_store(store uuid) returns void language plpgsql as $$
begin
  if store is distinct from private.this_store() then
    perform private.hold(store);
    perform private.look_into(store);
  end if;
  if store is distinct from private.this_store() then
    perform private.check(not private.is_deleted('accounts', private.standing_store(store)), 'That store has been deleted meanwhile.');
  end if;
end $$;

-- Begins an act at a store like `private.enter_store`, and refuses logins that don't work this store, those of drivers for instance. A store that was
-- deleted as a copy is refused, too, because the callers write rows of this very store.
create or replace function private.work_store(store uuid) returns void language plpgsql as $$
begin
  perform private.enter_store(store);
  if (store = private.this_store()) is not true then
    perform private.check(not private.is_deleted('accounts', store), 'That store has been deleted meanwhile.');
    raise exception 'That store is outside your reach.';
  end if;
end $$;

-- Managers may only move people between territories that they oversee themselves, even if they may see others. Admins may use all.
create or replace function private.guard_placing() returns trigger language plpgsql as $$
declare
  own uuid[] := case when private.is_admin() then private.worked_territories() else private.held_territories() end;
begin
  perform private.check(not private.is_deleted('territories', new.territory_id), 'That territory has been deleted meanwhile.');
  perform private.check((old.territory_id <> all (own) or new.territory_id <> all (own)) is not true,
    'You can only place people on territories you oversee.');
  return new;
end $$;

-- Approves the request for a new store, and makes the store. If two people decide at once, the second one waits, and is told that the request has
-- been decided. Sent again by the same person, it answers the same.
-- `p_seen`: the request's `updated_at` when it was read; if the request has changed since, the approval is refused. `p_settings`, `p_contacts`: what
-- the new store takes over from the request.
create or replace function rn_account_approve(p_id uuid, p_seen timestamptz, p_account_no text, p_settings jsonb, p_contacts jsonb) returns jsonb
language plpgsql as $$
declare
  asked rn_account_requests;
  taken accounts;
begin
  perform private.hold();
  select * into asked from rn_account_requests where id = p_id for update;
  perform private.check(found, 'This request was withdrawn meanwhile, or your login may no longer decide about it.');
  if asked.status <> 'approved' or asked.approved_by <> auth.uid() then
    perform private.check(asked.status = 'requested', 'This request has already been decided.');
    select * into taken from accounts
    where distributor_id = asked.distributor_id and norm_account_name(name) = norm_account_name(asked.name) or id = p_id;
    if found then
      raise exception '"%" already exists on % territory. Decline this request, or rename that account first.',
        taken.name, case when taken.territory_id = asked.territory_id then 'this' else 'another' end;
    end if;
    insert into accounts (id, distributor_id, territory_id, name) values (p_id, asked.distributor_id, asked.territory_id, btrim(asked.name));
    -- The price list or the type may have been deleted since the request was made.
    if not exists (select from rn_price_lists where id::text = p_settings ->> 'price_list_id') then p_settings := p_settings - 'price_list_id'; end if;
    if not exists (select from rn_account_types where id::text = p_settings ->> 'account_type_id') then
      p_settings := p_settings - 'account_type_id';
    end if;
    if p_settings is not null then
      perform rn_rows_save('rn_account_settings', jsonb_build_array(jsonb_build_object('key', jsonb_build_object('account_id', p_id),
        'changes', p_settings, 'rest', jsonb_build_object('distributor_id', asked.distributor_id))));
    end if;
    perform private.write_rows('rn_account_contacts', (
      select jsonb_agg(contact || jsonb_build_object('distributor_id', asked.distributor_id, 'account_id', p_id))
      from jsonb_array_elements(p_contacts) contact));
    -- A trigger compares this `updated_at` with the one on file, and refuses if the request has changed since it was read (`private.request_guard`).
    update rn_account_requests set approved_at = now(), updated_at = p_seen, account_id = p_id, account_no = p_account_no
    where id = p_id returning * into asked;
    perform private.check(found, 'Your login may not decide about this request.');
  end if;
  return jsonb_build_object('account_no', asked.account_no);
end $$;

-- Sends an arrived special order on its way to the store: onto the load ticket that is open for the store's van, or else onto a new one. If a driver
-- delivers to the store, that takes no ticket: the store gets a call, unless it has an open one. Answers null, or why the special order is on no
-- ticket.
create or replace function private.send_special_order(special uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  wanted record;
  ticket rn_stock_docs;
begin
  -- The lock keeps the store on its territory until the goods are on the ticket for that territory's van.
  perform from accounts where id = (select account_id from rn_special_orders where id = special) for share;
  select o.distributor_id, o.account_id, o.qty, v.id as van into wanted
  from rn_special_orders o
  join accounts a on a.id = o.account_id
  left join rn_stock_locations v on v.territory_id = a.territory_id
  where o.id = special;
  if private.rides(special) then return null; end if;
  update rn_special_orders set loaded_at = null where id = special and loaded_at is not null;
  if private.is_driven_to(wanted.account_id) then
    perform private.open_calls(jsonb_build_array(jsonb_build_object('id', special, 'qty', wanted.qty)));
    return 'it goes out with a delivery';
  end if;
  if wanted.van is null then return 'there is no van to load it on'; end if;

  select * into ticket from rn_stock_docs
  where location_id = wanted.van and kind = 'load' and status = 'draft' and verified_by is null and discard_requested_by is null
    and not private.has_moved(id)
  order by doc_date desc, created_at desc limit 1 for update;
  if found then
    perform private.load_special_orders(ticket, special);
    return null;
  end if;
  insert into rn_stock_docs (distributor_id, location_id, counterparty_location_id, kind, status, created_by)
  select wanted.distributor_id, wanted.van, w.id, 'load', 'draft', auth.uid()
  from (select) one left join rn_stock_locations w on w.distributor_id = wanted.distributor_id and w.kind = 'warehouse' and w.active
  returning * into ticket;
  -- A trigger has put the special orders that wait for this van onto the new ticket, this one among them (`private.load_what_waits`). The notes say
  -- how many lines it was made with. `private.turndown_effect` and pages find the number by these words (`linesNoted` in `stock/load/open.ts`), so
  -- the words have to stay.
  update rn_stock_docs set notes = (select count(*) from rn_stock_doc_lines where stock_doc_id = ticket.id) || ' lines requested'
  where id = ticket.id;
  return null;
end $$;
