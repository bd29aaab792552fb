-- What lists show of each store, what the distributor's home page asks in one go, the clearing of test data, and the deletion of a store.

-- How many calls and documents a store has, by kind and status. Triggers keep these numbers, because lists and the home page would otherwise go
-- through the calls and documents of five years. There may be several rows for one kind and status: only their sum is right.
-- `kind` is `visit`, or the kind of the documents. `is_ordered`: whether the documents were ever sent to the warehouse. By this, the row rules let
-- people count what they may read.
create table rn_account_tallies (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  kind text not null,
  status text not null,
  is_ordered boolean not null,
  n integer not null
);
create index on rn_account_tallies (account_id, kind, status, is_ordered);

alter table rn_account_tallies enable row level security;
create policy reads on rn_account_tallies for select using (distributor_id = (select private.my_distributor()) and case (select private.reach())
  when 'every store' then true
  when 'stores' then account_id in (select * from private.worked_accounts())
  when 'own stores' then status = 'signed' and account_id in (select * from private.own_accounts())
  else is_ordered and (select private.makes_deliveries()) end);

-- Adds `by` to the number of a store's calls or documents. If another transaction has locked the row, this one takes another row or makes one, so
-- that nobody waits. Only the sum of these rows is right.
create function private.tally(store uuid, of_kind text, in_status text, ordered boolean, by integer) returns void language plpgsql as $$
begin
  update rn_account_tallies set n = n + by where id = (
    select id from rn_account_tallies where account_id = store and kind = of_kind and status = in_status and is_ordered = ordered
    limit 1 for update skip locked);
  if found then return; end if;
  insert into rn_account_tallies (distributor_id, account_id, kind, status, is_ordered, n)
  select distributor_id, id, of_kind, in_status, ordered, by from accounts where id = store;
end $$;

create function private.tally_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if (old.account_id, old.status) is not distinct from (new.account_id, new.status) then return null; end if;
  if tg_op <> 'INSERT' then perform private.tally(old.account_id, 'visit', old.status, false, -1); end if;
  if tg_op <> 'DELETE' then perform private.tally(new.account_id, 'visit', new.status, false, 1); end if;
  return null;
end $$;
create trigger rn_visits_45_tally after insert or update or delete on rn_visits for each row execute function private.tally_visit();

create function private.tally_invoice() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if (old.account_id, old.kind, old.status, old.ordered_at is null) is not distinct from
     (new.account_id, new.kind, new.status, new.ordered_at is null) then return null; end if;
  if tg_op <> 'INSERT' then perform private.tally(old.account_id, old.kind, old.status, old.ordered_at is not null, -1); end if;
  if tg_op <> 'DELETE' then perform private.tally(new.account_id, new.kind, new.status, new.ordered_at is not null, 1); end if;
  return null;
end $$;
create trigger rn_invoices_45_tally after insert or update or delete on rn_invoices for each row execute function private.tally_invoice();

-- The latest twelve calls of each store, and all open ones. Lists need no more, nor does the sheet of a call, which shows earlier calls beside its
-- lines. `calls`: how many calls the store has in all.
create view rn_recent_visits with (security_invoker = true) as
select v.id, a.id as account_id, v.visit_date, v.week_ending, v.status, v.updated_at, v.unread, t.calls
from accounts a
cross join lateral (select sum(n)::integer as calls from rn_account_tallies where account_id = a.id and kind = 'visit') t
cross join lateral (
  (select id, visit_date, week_ending, status, updated_at, unread from rn_visits where account_id = a.id order by visit_date desc, id limit 12)
  union
  select id, visit_date, week_ending, status, updated_at, unread from rn_visits where account_id = a.id and status = 'open') v;

-- Stores that nobody calls on any more, where a call is still to be finished.
create view rn_retired_in_progress with (security_invoker = true) as
select id, name, territory_id, distributor_id from accounts a
where archived_at is not null and exists (select from rn_visits where account_id = a.id and status = 'open');

-- Answers the figures of all territories for the distributor's home page. They are counted with the caller's rights, so everybody counts only what
-- they may read.
create function rn_home_rollup(p_week date, p_today date) returns jsonb language plpgsql stable as $$
begin
  return jsonb_build_object(
    'sheets', (
      select coalesce(jsonb_agg(jsonb_build_object('territory_id', territory_id, 'submitted', submitted_at is not null)), '[]')
      from rn_week_checkins where week_ending = p_week),
    -- What the bank pays out. Payouts in cash are left out, because reps hand them out at the store.
    'spiff_paid', (
      select coalesce(sum(l.paid), 0)
      from rn_spiff_lines l join rn_spiff_runs r on r.id = l.run_id
      where private.counts_in(r.week_ending, p_week) and l.method is distinct from 'cash'),
    'visits', (
      select coalesce(jsonb_agg(v), '[]')
      from (
        select account_id, sum(n) as n, coalesce(sum(n) filter (where status = 'open'), 0) as open
        from rn_account_tallies where kind = 'visit' group by account_id having sum(n) > 0) v),
    'invoices', (
      select coalesce(jsonb_agg(i), '[]')
      from (
        select account_id, status, sum(n) as n
        from rn_account_tallies where kind <> 'visit' group by account_id, status having sum(n) > 0) i),
    'twice', (
      select coalesce(jsonb_agg(t), '[]')
      from (
        select account_id, jsonb_agg(jsonb_build_object('id', id, 'kind', kind, 'document_no', document_no) order by created_at, id) as docs
        from rn_invoices where billed_twice and status <> 'void' group by account_id, visit_id having count(*) > 1) t),
    'equipment', (
      select coalesce(jsonb_agg(e), '[]')
      from (
        select territory_id, account_id, count(*) filter (where removed_on is null) as machines,
               coalesce(sum(cost) filter (where removed_on is null), 0) as cost, count(removed_on) as returned
        from rn_account_equipment where ownership = 'loaned' group by territory_id, account_id) e),
    'locs', (
      select coalesce(jsonb_agg(l), '[]')
      from (select id, territory_id, kind, name, active from rn_stock_locations) l),
    'hand', (
      select coalesce(jsonb_agg(h), '[]')
      from (
        select location_id, count(*) filter (where on_hand > 0) as parts
        from rn_stock_on_hand group by location_id) h),
    'calls', (
      select coalesce(jsonb_agg(c), '[]')
      from (
        select territory_id, count(*) filter (where status = 'planned') as planned, count(*) filter (where status = 'done') as called,
               count(*) filter (where status = 'planned' and planned_on < p_today) as overdue
        from rn_planned_calls group by territory_id) c));
end $$;

-- Deletes documents of any status, for an admin who clears test data. Their stock movements are deleted, too: otherwise the van would still lack what
-- these documents have billed.
-- `p_signed`: how many of the documents were signed when the person was asked. If there are more by now, it refuses, so that nobody deletes a
-- signature unseen. Answers how many documents it has deleted.
create function rn_purge_documents(p_ids uuid[], p_signed integer default null) returns integer
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  documents uuid[];
begin
  perform private.check(private.is_admin(), 'Clearing test data is a distributor admin job.');
  documents := array (
    select id from rn_invoices where id = any (p_ids) and distributor_id = private.my_distributor() order by id for update);
  perform private.check(p_signed is null
    or p_signed >= (select count(*) from rn_invoices where id = any (documents) and status = 'signed'),
    'Somebody has signed one of these documents meanwhile.');
  delete from rn_stock_moves where invoice_id = any (documents);
  delete from rn_invoices where id = any (documents);
  return cardinality(documents);
end $$;

-- Trigger for new calls and documents, whose `account_id` is no foreign key. If their store is being deleted at this moment, they wait here, and are
-- then refused.
create function private.hold_store() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform from accounts where id = new.account_id for key share;
  perform private.check(found, 'That store is outside your reach.');
  return new;
end $$;
create trigger rn_visits_05_store before insert on rn_visits for each row execute function private.hold_store();
create trigger rn_invoices_05_store before insert on rn_invoices for each row execute function private.hold_store();

-- Tells whether the store `p_id` is only a copy of `p_kept`, the store to keep. `alone`: the days of its calls that `p_kept` doesn't have just the
-- same, line by line. `calls` and `kept`: how many calls the two have. Calls on the same days alone don't make a copy. If no call of `p_id` has a
-- line, `calls` is 0, because such calls prove nothing.
create function rn_account_copy(p_id uuid, p_kept uuid) returns jsonb language sql stable as $$
  with calls as materialized (
    select v.account_id, v.visit_date, l.lines, jsonb_build_array(v.visit_date, v.week_ending, coalesce(v.notes, ''), v.outcome_reason, l.lines) as says
    from rn_visits v
    cross join lateral (
      select jsonb_agg(line order by line) as lines
      from (
        select jsonb_build_array(private.part_of(product_id, part_no, distributor_id), trim_scale(par_at_visit), trim_scale(counted),
                                 trim_scale(ordered), trim_scale(delivered), trim_scale(lost_qty), coalesce(note, '')) as line
        from rn_visit_lines where visit_id = v.id) said) l
    where v.account_id in (p_id, p_kept))
  select jsonb_build_object(
    'calls', case when bool_or(lines is not null) then count(*) else 0 end,
    'kept', (select count(*) from calls where account_id = p_kept),
    'alone', coalesce(jsonb_agg(visit_date order by visit_date) filter (
      where p_kept = p_id or says not in (select says from calls where account_id = p_kept)), '[]'))
  from calls where account_id = p_id $$;

-- Answers what belongs to a store, for the person who is about to retire or delete it.
--   `counts`  how many rows of the store each table has
--   `open`    how much is still to be finished there
--   `mark`    changes with every write to any of these rows, a signature included
-- The store can't be deleted as long as it has documents that are neither drafts nor void (`committed`), people who can sign in (`logins`), or rows
-- that would be lost with it (`needed`).
create function rn_account_attached(p_id uuid) returns jsonb language plpgsql stable as $$
declare
  name text;
  n integer;
  versions text;
  mark text := '';
  counts jsonb := '[]';
begin
  for name in select t from private.tables_naming('account_id') t order by array_position(private.goes_along('account_id'), t), t loop
    execute format('select count(*), string_agg(ctid::text || xmin, '','' order by ctid) from %I where account_id = $1', name) into n, versions using p_id;
    counts := counts || jsonb_build_array(jsonb_build_array(name, n));
    mark := md5(concat(mark, versions));
  end loop;
  return jsonb_build_object('counts', counts, 'mark', mark,
    'committed', (select coalesce(jsonb_agg(document_no order by document_no), '[]') from rn_invoices
                  where account_id = p_id and status not in ('draft', 'void')),
    'logins', (select count(*) from profiles where dealer_id = p_id),
    'needed', private.still_needed('account_id', p_id),
    'open', jsonb_build_object(
      'calls', (select count(*) from rn_visits where account_id = p_id and status = 'open'),
      'unsigned', (select count(*) from rn_invoices where account_id = p_id and status in ('draft', 'issued')),
      'deliveries', (select count(*) from rn_invoices where account_id = p_id and status = 'ordered'),
      'machines', (select count(*) from rn_account_equipment where account_id = p_id and ownership = 'loaned' and removed_on is null)));
end $$;

-- Deletes a store with all that belongs to it, unless some of that is still needed. Answers null when the store is gone, also if it was deleted
-- before.
-- A store with calls or documents is deleted only as a copy of `p_copy_of`, the store to keep. `rn_account_copy` compares the two once more: if the
-- store is no copy, that answer comes back, and nothing is deleted. What devices still hold for a deleted copy goes to the store that was kept.
-- `p_seen`: the `mark` from `rn_account_attached` when the person agreed. If it has changed since, the store isn't deleted.
create function rn_account_delete(p_id uuid, p_copy_of uuid default null, p_seen text default null) returns jsonb language plpgsql as $$
declare
  step text;
  proof jsonb;
  has_history boolean;
begin
  perform private.check(private.is_admin(), 'Only a distributor admin can delete an account.');
  -- Locks come in the same order as in all other functions. Both stores are locked at once, by their ids, because each may be deleted as a copy of
  -- the other at the same moment.
  perform from accounts where id in (p_id, p_copy_of) order by id for update;
  perform private.lock_machines(p_id), private.lock_payouts(p_id);
  if not exists (select from accounts where id = p_id) then return null; end if;
  perform from rn_invoices where account_id = p_id order by id for update;
  has_history := exists (select from rn_visits where account_id = p_id union all select from rn_invoices where account_id = p_id);
  if p_copy_of is not null and has_history then
    perform from rn_visits where account_id = p_copy_of order by id for share;
    proof := rn_account_copy(p_id, p_copy_of);
    if proof -> 'calls' = '0' or proof -> 'alone' <> '[]' then return proof; end if;
  end if;
  perform private.check(
    (p_seen is null or p_seen = rn_account_attached(p_id) ->> 'mark') and (p_copy_of is not null or not has_history),
    'Somebody has worked with this account meanwhile. Press Delete again to see what it has by now.');
  perform private.refuse_needed('account_id', p_id, 'account');

  step := 'Stock movements';
  delete from rn_stock_moves where invoice_id in (select id from rn_invoices where account_id = p_id);
  step := 'Invoices';
  delete from rn_invoices where account_id = p_id;
  step := 'Visits';
  delete from rn_visits where account_id = p_id;
  step := 'The account row';
  if p_copy_of is not null then perform private.keep_instead(p_id, p_copy_of); end if;
  delete from accounts where id = p_id;
  return null;
exception when others then
  raise exception '%', concat_ws(': ', step, sqlerrm) using errcode = sqlstate;
end $$;
