-- A row that one person has taken off comes back only by somebody who knows of that.

-- Whether any of these rows belongs to something that has been deleted: a store, a territory, a list. Who may write there is another question.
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

-- Saves what was changed on a form, and nothing else of its rows: two people at one record both keep theirs. Of each row `key` finds it on
-- file, `changes` are written, and `seen` says how these may have stood there for all the page knows: one state, or several after an answer
-- that never came. `rest` is what the row needs besides where it is not on file; without it none is made. `there` says whether the form has shown
-- it: such a row that is gone counts as changed by somebody else, with a blank `field` and nothing that `stands`. A row with `gone` is taken off.
-- Where somebody else has put something into one of the same fields meanwhile, nothing is written at all, and `others` answers how they stand.
-- What has a status, a call, paper, a request, is no form: it has acts of its own.
create or replace function rn_rows_save(p_table text, p_rows jsonb) returns jsonb language plpgsql as $$
declare
  keys constant text := (select string_agg(quote_ident(key), ', ') from jsonb_object_keys(p_rows #> '{0,key}') key);
  its constant text := format('(%s) = (select %1$s from jsonb_populate_record(null::%I, $1 -> ''key''))', keys, p_table);
  is_dated constant boolean := exists (select from pg_attribute where attrelid = quote_ident(p_table)::regclass and attname = 'updated_at');
  -- Forms trim what is typed.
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
  -- One at a time, also while a row is not on file yet.
  perform pg_advisory_xact_lock(hashtextextended(p_table || private.my_distributor(), 0));
  for sent in select * from jsonb_array_elements(p_rows) loop
    -- As the columns hold them: a price of 9.5 is one of 9.50.
    execute format('select to_jsonb(jsonb_populate_record(null::%1$I, $1 -> ''changes'')),
                           (select jsonb_agg(to_jsonb(s)) from jsonb_populate_recordset(null::%1$I, $1 -> ''seen'') s)', p_table)
    into typed, seen using sent;
    execute format('select to_jsonb(f) from %1$I f where %2$s for no key update', p_table, its) into stands using sent;
    -- What may only be read is no row to that.
    if stands is null then execute format('select to_jsonb(f) from %1$I f where %2$s', p_table, its) into stands using sent; end if;
    if stands is null then
      continue when sent ? 'gone';
      if not sent ? 'rest' then return '{"deleted": true}'; end if;
      made := made || ((sent -> 'rest') || (sent -> 'key'));
      -- Pages of 1.0.0, open since before the update, don't say it: of a row by an id they have shown something unless `seen` holds an empty state.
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
      where (sent ? 'gone' or stands -> field <> typed -> field) and not exists (
        select from jsonb_array_elements(seen) one
        where one -> field = stands -> field
          or translate(coalesce(one ->> field, ''), blanks, '') = translate(coalesce(stands ->> field, ''), blanks, '')
          -- An empty column reads as no tick, or as none.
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
    -- Whoever comes second has seen the first: theirs is the later save, whatever the clocks say.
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

-- A kit's new part stands last, unless whoever adds it says where.
create or replace function private.follow_kit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.distributor_id := coalesce((select distributor_id from rn_products where id = new.parent_id), new.distributor_id);
  new.position := coalesce(new.position, (select max(position) + 1 from rn_product_components where parent_id = new.parent_id), 0);
  return new;
end $$;

-- Of two who change its contents neither knows whether any will be left.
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

-- What somebody does to goods holds their distributor, as an act at a store holds its territory: a product goes before it or after it.
create or replace function private.hold(store uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
begin
  perform from profiles where id = auth.uid() for share;
  select territory_id into place from accounts where id = private.standing_store(store) for share;
  -- Whoever deleted it while this waited may have kept another one in its place.
  if not found then select territory_id into place from accounts where id = private.standing_store(store) for share; end if;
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

create function private.is_deleted(rows_of regclass, one uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  execute format('select $1 where not exists (select from %s where id = $1)', rows_of) into one using one;
  return one is not null;
end $$;

-- What a device still holds of a copy goes on to the store that was kept.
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

-- For acts that nobody does who works no store.
create or replace function private.work_store(store uuid) returns void language plpgsql as $$
begin
  perform private.enter_store(store);
  if (store = private.this_store()) is not true then
    perform private.check(not private.is_deleted('accounts', store), 'That store has been deleted meanwhile.');
    raise exception 'That store is outside your reach.';
  end if;
end $$;

-- A manager moves people between the territories it oversees itself, however many more it may see.
create or replace function private.guard_placing() returns trigger language plpgsql as $$
declare
  own uuid[] := case when private.is_admin() then private.worked_territories() else private.held_territories() end;
begin
  perform private.check(not private.is_deleted('territories', new.territory_id), 'That territory has been deleted meanwhile.');
  perform private.check((old.territory_id <> all (own) or new.territory_id <> all (own)) is not true,
    'You can only place people on territories you oversee.');
  return new;
end $$;

-- Approves a new account and makes it, in one act: whoever comes second waits, and reads what the first has decided. `p_seen` is the
-- `updated_at` of what was read, `p_settings` and `p_contacts` are what the approver takes over of it. Sent again, it answers the same.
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
    -- Either may have been deleted since it was asked for.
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
    update rn_account_requests set approved_at = now(), updated_at = p_seen, account_id = p_id, account_no = p_account_no
    where id = p_id returning * into asked;
    perform private.check(found, 'Your login may not decide about this request.');
  end if;
  return jsonb_build_object('account_no', asked.account_no);
end $$;

-- Sends an arrived special order on its way: onto the ticket that its van is filling, else onto a new one. Answers why it rides on none.
create or replace function private.send_special_order(special uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  wanted record;
  ticket rn_stock_docs;
begin
  -- Its store stays where it is until the goods are on the ticket of its van.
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
  -- It says how many lines it was made with.
  update rn_stock_docs set notes = (select count(*) from rn_stock_doc_lines where stock_doc_id = ticket.id) || ' lines requested'
  where id = ticket.id;
  return null;
end $$;
