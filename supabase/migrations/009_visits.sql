-- Calls on stores: one row a call, one line a part that was counted, ordered or lost on it.
set local check_function_bodies = off;

-- Whether a record may name this person. Anybody of the distributor may be named, because work that was held on a device is sent by whoever is signed
-- in there by then. A deleted login passes, too: otherwise the last calls of a rep who has left could never be sent.
create function private.is_colleague(person uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return not exists (select from profiles where id = person and distributor_id is distinct from private.my_distributor());
end $$;

-- The status that a call has by its paper: `complete` if all documents are signed and the call owes nothing, else `open`. Void documents don't count.
-- Null if the call has no others.
create function private.status_by_paper(call uuid) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (
    select case when bool_or(status <> 'signed') or exists (select from private.owed(call) where qty <> 0) then 'open' else 'complete' end
    from rn_invoices where visit_id = call and status <> 'void' having count(*) > 0);
end $$;

create table rn_visits (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  account_name text,
  territory_id uuid,
  visit_date date not null,
  week_ending date,
  notes text,
  source text not null default 'import' check (source in ('app', 'import')),
  status text not null default 'open' check (status in ('open', 'complete')),
  visited_by uuid,
  outcome text check (outcome = 'no_sale'),
  outcome_reason text,
  carried_by_rep boolean not null default false,
  -- The calls that were merged into this one. Saves of them that a device still holds go to this call.
  merged uuid[] not null default '{}',
  -- Figures that two people have changed without knowing of each other, each with `to`: the person who still has to be told.
  unread jsonb,
  created_at timestamptz not null default now(),
  -- When the call was saved, by the device's clock. Drafts on devices are compared with it, so what the database changes by itself leaves it as it
  -- is. Only a merge adds a millisecond.
  updated_at timestamptz not null default now()
);
create index on rn_visits (account_id, visit_date);
create index on rn_visits (distributor_id, week_ending, id);
create index on rn_visits (account_id) where status = 'open';
create index on rn_visits using gin (merged) where merged <> '{}';

alter table rn_visits enable row level security;
call private.store_workers_write('rn_visits');
create policy colleagues on rn_visits as restrictive
  with check (private.check(private.is_colleague(visited_by), 'That person does not belong to this distributor.'));

-- Trigger for all that is written to a call: a save that comes too late changes nothing, and the status follows the call's paper.
create function private.keep_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  paper text;
begin
  new.account_name := coalesce((select name from accounts where id = new.account_id), new.account_name);
  if tg_op = 'INSERT' then return new; end if;
  -- A save can be on its way for days. If a later one has come in before it, it changes nothing, and the page gets the call as it is.
  if private.is_overtaken(new.updated_at, old.updated_at) then return old; end if;

  new.source := old.source;
  new.created_at := old.created_at;
  -- If the call's paper says `open`, so does the call, whatever the save says. A save doesn't open a complete call again: it may have been held on a
  -- device since before the last signature. Only a rep who takes a delivery over from the driver opens it.
  paper := private.status_by_paper(new.id);
  if paper = 'open' or paper = 'complete' and old.status = 'complete' and (old.carried_by_rep or not new.carried_by_rep) then
    new.status := paper;
  end if;
  return new;
end $$;
create trigger rn_visits_10_keep before insert or update on rn_visits for each row execute function private.keep_visit();

create function private.guard_call() returns trigger language plpgsql as $$
begin
  -- Saves of what was merged go to the call that took it in: whoever claimed an id would catch them all.
  new.merged := coalesce(old.merged, '{}');
  -- A page that can't tell which day closes the week leaves it out.
  if new.source = 'app' then new.week_ending := coalesce(new.week_ending, private.pay_week(new.visit_date, new.distributor_id)); end if;
  if (new.visit_date, new.week_ending) is distinct from (old.visit_date, old.week_ending) then
    perform private.check_year(greatest(new.visit_date, new.week_ending), new.distributor_id);
  end if;
  return new;
end $$;
create trigger rn_visits_10_guard before insert or update on rn_visits for each row when (private.from_page()) execute function private.guard_call();

-- Tells the person who had saved a call that a later save has changed the same figures. The page writes these figures into `unread`. This trigger
-- adds for whom they are (`to`) and who has changed them (`by`). Once they are read, the page writes null, which removes only those for its own
-- login.
create function private.tell_who_saved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.unread := case
    when new.unread is null then (select jsonb_agg(c) from jsonb_array_elements(old.unread) c where c ->> 'to' <> auth.uid()::text)
    when old.visited_by <> auth.uid() then coalesce(old.unread, '[]') || (
      select coalesce(jsonb_agg(c || jsonb_build_object('to', old.visited_by, 'by', rn_person_name(auth.uid()))), '[]')
      from jsonb_array_elements(new.unread) c)
    else old.unread end;
  return new;
end $$;
create trigger rn_visits_11_unread before update of unread on rn_visits
  for each row when (new.unread is distinct from old.unread) execute function private.tell_who_saved();

-- A call with paper can't move to another store, because its documents name the store, too.
create function private.keep_store_of_paper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_invoices where visit_id = old.id and status <> 'void'),
    'This visit has a document, so it stays with its store. Void the document first.');
  return new;
end $$;
create trigger rn_visits_11_store before update of account_id on rn_visits
  for each row when (old.account_id <> new.account_id and private.from_page()) execute function private.keep_store_of_paper();

create function private.keep_committed_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_invoices where visit_id = old.id and status in ('ordered', 'issued', 'signed')),
    'This visit has a submitted or signed document, so it cannot be deleted. Void the document first.');
  -- Special orders that were requested on this call are deleted with it, unless somebody has decided about them.
  delete from rn_special_orders where visit_id = old.id and status = 'requested';
  return old;
end $$;
create trigger rn_visits_20_delete before delete on rn_visits for each row execute function private.keep_committed_visit();

-- The day of the last call at each store. It is read store by store from an index, which is faster than going through all calls.
create view rn_last_visit with (security_invoker = true) as
select a.id as account_id, v.visit_date as last_visit
from accounts a
-- A call that the database has opened for goods that have arrived counts only once somebody has begun it.
cross join lateral (
  select visit_date from rn_visits where account_id = a.id and (visited_by is not null or source <> 'app') order by visit_date desc limit 1) v;

-- Finds the calls in the first half of `rn_doubtful_visits`.
create index on rn_visits (account_id) where least(visit_date, week_ending) < '2015-01-01' or week_ending - visit_date not between -14 and 60;
-- Calls whose day or week can hardly be right. The page says what is wrong with each, by the date where the rep is. The database may be a day ahead
-- of that, so this view also answers calls that were doubtful only yesterday.
-- The first half finds dates that stay doubtful for good, and has an index of its own. The second half finds dates in the future, among the latest
-- calls.
create view rn_doubtful_visits with (security_invoker = true) as
select v.id, a.id as account_id, v.visit_date, v.week_ending, v.updated_at
from accounts a
cross join lateral (
  select id, visit_date, week_ending, updated_at from rn_visits
  where account_id = a.id and (least(visit_date, week_ending) < '2015-01-01' or week_ending - visit_date not between -14 and 60)
  union
  select id, visit_date, week_ending, updated_at from rn_visits
  where account_id = a.id and visit_date > current_date - 60 and greatest(visit_date, week_ending) > current_date + 6) v;

-- The lines of calls: one for each part that was counted, ordered or lost. `account_id` repeats the call's store, so that row rules can judge half a
-- million lines without looking at their calls.
create table rn_visit_lines (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  visit_id uuid not null references rn_visits on delete cascade,
  account_id uuid,
  part_no text not null,
  product_id uuid references rn_products on delete set null,
  par_at_visit numeric,
  counted numeric,
  suggested numeric,
  ordered numeric,
  lost_qty numeric,
  lost_unit_value numeric(12,2),
  -- The week in which the lost sale counts, if that isn't the call's own week: this was turned in before somebody noted the sale.
  lost_week date,
  note text,
  sort integer,
  delivered numeric,
  unique (visit_id, part_no)
);
create index on rn_visit_lines (distributor_id, lost_week) where lost_week is not null;

alter table rn_visit_lines enable row level security;
call private.store_workers_write('rn_visit_lines');

-- Trigger for lines of calls: fills in the store and, on open calls, a missing product, and decides in which week a lost sale counts.
create function private.keep_visit_line() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  call rn_visits;
begin
  select * into call from rn_visits where id = new.visit_id;
  new.account_id := call.account_id;
  -- The page may have read the catalogue before this product was added.
  if new.product_id is null and call.status = 'open' then
    new.product_id := (select id from private.product_of(new.part_no, new.distributor_id));
  end if;
  -- A lost sale counts in its call's week or, if that was turned in before the sale was noted, in the open one. It stays there when it is corrected,
  -- or when its line comes onto another call.
  new.lost_week := case
    when new.lost_qty is null then null
    when old.lost_qty is null then nullif(private.open_week(call.week_ending, new.account_id), call.week_ending)
    when old.visit_id = new.visit_id then old.lost_week
    else nullif(coalesce(old.lost_week, (select week_ending from rn_visits where id = old.visit_id)), call.week_ending) end;
  -- If the order was changed, what was delivered of the former one doesn't count any more.
  if tg_op = 'UPDATE' and new.ordered is distinct from old.ordered and new.delivered is not distinct from old.delivered then
    new.delivered := null;
  end if;
  return new;
end $$;
create trigger rn_visit_lines_10_keep before insert or update on rn_visit_lines for each row execute function private.keep_visit_line();

-- When products are added or renumbered, lines of open calls that had no product may get one. Their `product_id` is written as null again, and
-- `private.keep_visit_line` then looks for the product. The open paper of these calls is rewritten, because parts that the manufacturer bills belong
-- on a document of their own.
create function private.resolve_open_calls() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  call uuid;
begin
  if tg_op = 'UPDATE' then
    if not exists (select id, part_no, part_short from written except select id, part_no, part_short from was) then return null; end if;
  end if;
  for call in
    with touched as (
      update rn_visit_lines l set product_id = null from rn_visits v
      where v.id = l.visit_id and v.status = 'open' and l.product_id is null and v.distributor_id in (select distributor_id from written)
      returning l.visit_id, l.product_id)
    select distinct visit_id from touched where product_id is not null
  loop
    perform private.follow_call(call);
  end loop;
  return null;
end $$;
create trigger rn_products_42_calls after insert on rn_products referencing new table as written
  for each statement execute function private.resolve_open_calls();
create trigger rn_products_43_calls after update on rn_products referencing old table as was new table as written
  for each statement execute function private.resolve_open_calls();

-- The call that takes the saves and the paper of a call: if it was merged into another one, that one, else the call itself. This function runs with
-- its owner's rights. Under row rules, Postgres could not use the index on `merged`, and would look through all calls for each new one.
create function private.standing_call(call uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select id from rn_visits where id = call), (select id from rn_visits where merged <> '{}' and merged @> array[call] limit 1), call);
end $$;

-- Writes a call with its lines, for functions that have locked the call. Parameters and answer are those of `rn_visit_save`.
create function private.save_call(p_visit jsonb, p_lines jsonb, p_seen timestamptz, p_gone uuid[]) returns jsonb language plpgsql as $$
declare
  sent rn_visits := jsonb_populate_record(null::rn_visits, p_visit);
  call rn_visits;
begin
  perform private.check(jsonb_array_length(coalesce(nullif(p_lines, 'null'), '[]')) <= 2000, 'A call has at most 2,000 lines.');
  sent.id := private.standing_call(sent.id);
  sent.account_id := private.standing_store(sent.account_id);
  select * into call from rn_visits where id = sent.id for no key update;
  -- Somebody else may have saved in the very same instant.
  if call.updated_at = sent.updated_at and call.visited_by is not distinct from sent.visited_by then
    return jsonb_build_object('visit', call, 'newer', null);
  end if;
  if call.updated_at = sent.updated_at or private.is_overtaken(sent.updated_at, call.updated_at) or call.updated_at <> p_seen then
    return jsonb_build_object('visit', call,
      'newer', (select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_visit_lines l where visit_id = call.id),
      'by', case when call.visited_by <> auth.uid() then rn_person_name(call.visited_by) end, 'now', now());
  end if;

  insert into rn_visits (id, distributor_id, account_id, territory_id, visit_date, week_ending, notes, source, status, visited_by,
                         outcome, outcome_reason, updated_at)
  values (sent.id, sent.distributor_id, sent.account_id, sent.territory_id, sent.visit_date, sent.week_ending, sent.notes, sent.source,
          sent.status, sent.visited_by, sent.outcome, sent.outcome_reason, sent.updated_at)
  -- Without the distributor: it is part of a key, and such an update would wait for paper that is being raised, which waits for this save.
  on conflict (id) do update set
    account_id = sent.account_id, territory_id = sent.territory_id, visit_date = sent.visit_date, week_ending = sent.week_ending,
    notes = sent.notes, source = sent.source, status = sent.status, visited_by = sent.visited_by,
    outcome = sent.outcome, outcome_reason = sent.outcome_reason, updated_at = sent.updated_at,
    unread = coalesce(sent.unread, rn_visits.unread)
  returning * into call;

  delete from rn_visit_lines
  where visit_id = call.id and id not in (select id from jsonb_populate_recordset(null::rn_visit_lines, p_lines))
    -- One that came in meanwhile stays, unless this save has the part, too.
    and (p_gone is null or id = any (p_gone) or part_no in (select part_no from jsonb_populate_recordset(null::rn_visit_lines, p_lines)));
  perform private.write_rows('rn_visit_lines', (
    select jsonb_agg(l || jsonb_build_object('distributor_id', call.distributor_id, 'visit_id', call.id))
    from jsonb_array_elements(p_lines) l), 'id');
  return jsonb_build_object('visit', call, 'newer', null);
end $$;

-- Lets only one transaction at a time save a call, or make or sign its paper. The first lock also holds for a call that is not on file yet. Then the
-- lines and documents of the call are locked. Its own row is locked only later, by the functions that write it (`private.save_call`,
-- `private.settle_call`). A request that changes a single line or document takes the same order. In another one, two requests could wait for each
-- other.
create function private.lock_call(call uuid) returns void language plpgsql as $$
begin
  perform pg_advisory_xact_lock(hashtextextended(call::text, 0));
  -- Lines come first: when a line is picked short, it is locked before its document, and the call after both.
  perform from rn_invoice_lines where invoice_id in (select id from rn_invoices where visit_id = call) order by id for no key update;
  perform from rn_invoices where visit_id = call order by id for no key update;
end $$;

-- Saves a call as a whole, so that lines of an older save never mix with those of a newer one. Its order is written onto its open paper, and what has
-- changed on the shelf is saved, too.
--   p_seen     `updated_at` of the state that the sheet was made from. If the call has another state by now, that one is kept. Null replaces any
--              older state
--   p_gone     the ids of the lines that the sheet has removed. Null removes all lines that are not in `p_lines`
--   p_levels   changes of the shelf, as `private.save_shelf` takes them
--   p_joining  parts that join the shelf, as `private.save_shelf` takes them
-- Answers the call as `visit`. If another state was kept, nothing is written, and the answer also has
--   newer      the lines of that state
--   by         the name of the person who has saved it; null if that is the caller
--   now        the time by the database's clock
-- Else it has what `private.save_shelf` answers, and `followed`: what became of the paper (`private.follow_call`). A save that has landed before
-- changes nothing.
create function rn_visit_save(p_visit jsonb, p_lines jsonb, p_seen timestamptz default null, p_gone uuid[] default null,
  p_levels jsonb default '[]', p_joining jsonb default '[]')
returns jsonb language plpgsql as $$
declare
  call constant uuid := private.standing_call((p_visit ->> 'id')::uuid);
  answer jsonb;
begin
  perform private.enter_store((p_visit ->> 'account_id')::uuid);
  perform private.lock_call(call);
  answer := private.save_call(p_visit, p_lines, p_seen, p_gone);
  if answer ->> 'newer' is null then
    answer := answer || private.save_shelf(p_levels, p_joining);
    answer := answer || jsonb_build_object('followed', private.follow_call(call));
    answer := answer || jsonb_build_object('visit', (select v from rn_visits v where id = call));
  end if;
  return answer;
end $$;

-- Gives the call that is kept in a merge the paper and the special orders of the others. Their later saves go there, too. Only void documents can be
-- among the paper: they go along because of the money that was taken on them. Special orders go along so that nobody requests them again.
-- Of several undecided requests for the same part, only that of the first call stays, and none if another request for it is approved already.
create function private.take_along(kept uuid, others uuid[]) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_visits set merged = merged || others || array(select unnest(v.merged) from rn_visits v where v.id = any (others)) where id = kept;
  update rn_invoices set visit_id = kept where visit_id = any (others);
  delete from rn_special_orders o using (
    select id, row_number() over (
      partition by private.part_of(product_id, part_no, distributor_id)
      order by status = 'requested', array_position(kept || others, visit_id), requested_at, id) as nth
    from rn_special_orders where visit_id = any (kept || others) and status in ('requested', 'approved')
  ) r
  -- The row's own status is asked again, because somebody may just have approved the request.
  where o.id = r.id and r.nth > 1 and o.status = 'requested';
  update rn_special_orders set visit_id = kept where visit_id = any (others);
end $$;

-- Merges the calls `p_others` into the call `p_kept`, which keeps its own lines. Parts that it lacks come from the first of the others that has them.
-- The notes of all are kept. All have to be open calls at one store. Refuses if one of `p_others` has paper that isn't void.
-- Answers the call as `visit`, how many lines were `moved` to it and how many were `dropped`, and `followed`: what became of its paper
-- (`private.follow_call`). Sent again, it finds nothing to merge, and answers only the call.
create function rn_visit_merge(p_kept uuid, p_others uuid[]) returns jsonb language plpgsql as $$
declare
  answer jsonb;
begin
  -- Somebody else may have merged it meanwhile.
  p_kept := private.standing_call(p_kept);
  p_others := array_remove(p_others, p_kept);
  perform private.enter_store((select account_id from rn_visits where id = p_kept));
  perform private.lock_call(id) from (select unnest(p_others || p_kept) as id order by 1) c;
  p_others := array(select id from unnest(p_others) with ordinality o (id, nth) join rn_visits using (id) order by nth);
  if p_others = '{}' then return jsonb_build_object('visit', (select to_jsonb(v) from rn_visits v where id = p_kept)); end if;
  perform private.check(not exists (select from rn_invoices where visit_id = any (p_others) and status <> 'void'),
    'A document was raised on one of them meanwhile.');

  with line as (
    select l.id, visit_id, row_number() over (
      partition by private.part_of(product_id, part_no, distributor_id)
      order by array_position(p_kept || p_others, visit_id), sort, l.id) as nth
    from rn_visit_lines l where visit_id = any (p_kept || p_others)
  ), moving as (
    update rn_visit_lines l set visit_id = p_kept from line where line.id = l.id and line.visit_id <> p_kept and nth = 1 returning l.id
  )
  select jsonb_build_object('moved', (select count(*) from moving), 'dropped', count(*) filter (where visit_id <> p_kept and nth > 1))
  into answer from line;

  -- Whoever has the call open elsewhere learns that more has come onto it, and saves of the others go here. A draft of it stays the newer one.
  update rn_visits kept set updated_at = updated_at + interval '1 millisecond',
    notes = (select string_agg(btrim(v.notes), e'\n' order by array_position(p_kept || p_others, v.id))
             from rn_visits v where v.id = any (p_kept || p_others) and btrim(v.notes) <> '')
  where id = p_kept;
  perform private.check(found, 'That store is outside your reach.');
  perform private.take_along(p_kept, p_others);
  delete from rn_visits where id = any (p_others);
  answer := answer || jsonb_build_object('followed', private.follow_call(p_kept));
  return answer || jsonb_build_object('visit', (select v from rn_visits v where id = p_kept));
end $$;

-- If a call or a document is corrected to another store, its rows in another table follow. The arguments name that table, and its column with the id
-- of the call or document.
create function private.take_lines_along() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  execute format('update %I set account_id = $1 where %I = $2', tg_argv[0], tg_argv[1]) using new.account_id, new.id;
  return null;
end $$;
create trigger rn_visits_40_lines after update of account_id on rn_visits for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_visit_lines', 'visit_id');
