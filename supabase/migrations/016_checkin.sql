-- The weekly check-in: a territory's sheet for one week ending, and its receipts.

-- The check-in sheets: one for each territory and week ending. A turned-in sheet closes the pay period that ends with its week. The period stays
-- closed when the territory is deleted, so `territory_id` is no foreign key.
create table rn_week_checkins (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  week_ending date not null,
  ending_mileage numeric(10,1),
  -- Cash payouts that the rep claims back: "Rings" on the screen. While this is null, the page shows what is due; turning the sheet in writes it.
  exp_rings numeric(12,2),
  exp_auto numeric(12,2),
  exp_travel numeric(12,2),
  exp_gas numeric(12,2),
  exp_demo numeric(12,2),
  notes text,
  submitted_at timestamptz,
  submitted_by uuid,
  -- The name of `submitted_by`. Not everybody who reads the sheet may read that person's profile.
  submitted_name text,
  -- If a later week's sheet was turned in for this week, too: that week. It claims these expenses, even if this sheet is turned in or reopened since.
  claim_week date,
  -- The first day that the sheet was turned in for. That may be several weeks before `week_ending`.
  covers_since date,
  updated_at timestamptz,
  unique (territory_id, week_ending)
);
create index on rn_week_checkins (distributor_id, week_ending);

-- All reps, managers and admins read every turned-in sheet, because the sheets of all territories together make the pay periods.
alter table rn_week_checkins enable row level security;
create policy reads on rn_week_checkins for select using (
  (select private.works()) and distributor_id = (select private.my_distributor())
  and (submitted_at is not null or territory_id = any ((select private.worked_territories())::uuid[])));
create policy adds on rn_week_checkins for insert with check (private.check(
  distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
  'This territory''s sheet is not yours to fill in.'));
create policy changes on rn_week_checkins for update
  using ((select private.works()) and distributor_id = (select private.my_distributor()))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
    'This territory''s sheet is not yours to fill in.'));

-- Trigger for tables whose rows more people can read than change. Only people who work in a row's territory may change the row, and nobody may give
-- it to another territory. The trigger's argument is the sentence that others read.
create function private.keep_territory() returns trigger language plpgsql as $$
begin
  perform private.check(old.territory_id = any (private.worked_territories()) and new.territory_id = old.territory_id, tg_argv[0]);
  return new;
end $$;
create trigger rn_week_checkins_10_territory before update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s sheet is not yours to fill in.');
-- Checks the week of a check-in sheet: the week can't be changed, and must have begun before the sheet is turned in. Every turned-in sheet closes a
-- pay period for the whole distributor, so one for a future week would also close all weeks before it that are still open.
create function private.keep_week() returns trigger language plpgsql as $$
declare
  same date;
begin
  perform private.check(new.week_ending = coalesce(old.week_ending, new.week_ending), 'A sheet stays with its week.');
  if new.submitted_at is not null and old.submitted_at is null then
    perform private.check_year(new.week_ending, new.distributor_id);
    perform private.check(private.has_begun(new.week_ending, new.distributor_id),
      'The week ending ' || to_char(new.week_ending, 'MM/DD/YYYY') || ' has not begun, so there is nothing to turn in yet.');
    -- The distributor's weeks may have ended on another weekday when this sheet was begun. So the weekdays of turned-in sheets are accepted, too.
    perform private.check(new.week_ending = private.pay_week(new.week_ending, new.distributor_id) or exists (
      select from rn_week_checkins
      where distributor_id = new.distributor_id and submitted_at is not null and extract(dow from week_ending) = extract(dow from new.week_ending)),
      'No week ends on ' || to_char(new.week_ending, 'MM/DD/YYYY') || '.');
    -- A sheet has what is filed up to three days after its week. So this one would take what stands on a turned-in sheet that ends so soon after it.
    same := (select min(week_ending) from rn_week_checkins
             where territory_id = new.territory_id and submitted_at is not null and covers_since <= new.week_ending
               and week_ending between new.week_ending + 1 and new.week_ending + 3);
    perform private.check(same is null,
      format('This week is turned in already, with the week ending %s. Reopen that one first.', to_char(same, 'MM/DD/YYYY')));
  end if;
  return new;
end $$;
create trigger rn_week_checkins_11_week before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_week();
create trigger rn_week_checkins_10_login after insert or update on rn_week_checkins
  for each row execute function private.own_login('submitted_by');

create function private.name_submitter() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.submitted_name := case when new.submitted_by is not distinct from old.submitted_by then old.submitted_name
                             else (select name from profiles where id = new.submitted_by) end;
  return new;
end $$;
create trigger rn_week_checkins_20_name before insert or update on rn_week_checkins
  for each row execute function private.name_submitter();

-- Refuses to change the expenses of a check-in sheet if a later sheet that is turned in has claimed them.
create function private.check_unclaimed(sheet rn_week_checkins) returns void language plpgsql as $$
begin
  perform private.check(not exists (
    select from rn_week_checkins where territory_id = sheet.territory_id and week_ending = sheet.claim_week and submitted_at is not null),
    format('These expenses are claimed with the week ending %s. Reopen that one to change them.', to_char(sheet.claim_week, 'MM/DD/YYYY')));
end $$;
create function private.keep_claim() returns trigger language plpgsql as $$
begin
  new.claim_week := old.claim_week; new.covers_since := old.covers_since;
  if (new.exp_rings, new.exp_auto, new.exp_travel, new.exp_gas, new.exp_demo)
     is distinct from (old.exp_rings, old.exp_auto, old.exp_travel, old.exp_gas, old.exp_demo) then
    perform private.check_unclaimed(old);
  end if;
  return new;
end $$;
create trigger rn_week_checkins_12_claim before insert or update on rn_week_checkins
  for each row when (private.from_page()) execute function private.keep_claim();

-- The receipts on check-in sheets: the lines under "Misc".
create table rn_week_checkin_items (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  checkin_id uuid not null references rn_week_checkins on delete cascade,
  kind text not null default 'misc' check (kind in ('misc')),
  description text,
  amount numeric(12,2),
  sort integer not null default 0
);
create index on rn_week_checkin_items (checkin_id);

alter table rn_week_checkin_items enable row level security;
create policy reads on rn_week_checkin_items for select using (exists (select from rn_week_checkins c where c.id = checkin_id));
create policy writes on rn_week_checkin_items
  using (exists (
    select from rn_week_checkins c where c.id = checkin_id and c.territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and exists (
      select from rn_week_checkins c where c.id = checkin_id and c.territory_id = any ((select private.worked_territories())::uuid[])),
    'This territory''s sheet is not yours to fill in.'));

-- Refuses to change the receipts of a check-in sheet if a later sheet has claimed them. Waits while the sheet is being turned in, by itself or
-- together with a later one.
create function private.keep_claimed_item() returns trigger language plpgsql as $$
declare
  sheet rn_week_checkins;
begin
  for sheet in select * from rn_week_checkins where id in (old.checkin_id, new.checkin_id) for share loop
    perform private.check_unclaimed(sheet);
  end loop;
  return coalesce(new, old);
end $$;
create trigger rn_week_checkin_items_10_claim before insert or update or delete on rn_week_checkin_items
  for each row when (private.from_page()) execute function private.keep_claimed_item();

-- The territories that stores have left. `until`: the last week that the territory had turned in by then. What the store did up to that week stays on
-- the old territory's check-in sheets, and the rest goes along to the new territory.
create table private.left_territories (
  account_id uuid references accounts on delete cascade,
  until date,
  territory_id uuid not null,
  primary key (account_id, until)
);
create index on private.left_territories (territory_id, until);

-- The last week that a territory had turned in when the store left it; null if there is no such week. The store's work up to that week stands on
-- sheets of territories that it has left.
create function private.left_behind(store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return (select max(until) from private.left_territories where account_id = store);
end $$;

-- Which stores have left which territories, as far as the territory had turned in `day` or a later week by then. Only logins that do a rep's work get
-- an answer.
create function private.left_since(day date) returns setof private.left_territories
language sql stable security definer set search_path = public, pg_temp as $$
  select l.* from private.left_territories l join accounts a on a.id = account_id
  where until >= day and distributor_id = private.my_distributor() and private.works() $$;

-- The territory on whose check-in sheet a store's week stands: one that the store has left, if that had turned in the week by then, or else the
-- territory that the store is on now. A sheet also has what is filed up to three days after its week.
create function private.sheet_of(store uuid, week date) returns uuid
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return coalesce((select territory_id from private.left_territories where account_id = store and until >= week - 3 order by until limit 1),
                  (select territory_id from accounts where id = store));
end $$;

-- Whether a store's week is turned in, or "told" to the office: whether the territory on whose check-in sheet it stands (`private.sheet_of`) has
-- turned in this week or a later one. A sheet also has what is filed up to three days after its week. False for anything older than the territory's
-- first sheet, because that stands on none.
create function private.is_told(week date, store uuid) returns boolean language plpgsql as $$
declare
  place constant uuid := private.sheet_of(store, week);
begin
  return coalesce(week - 3 <= private.closed_until(place) and week >= (select min(covers_since) from rn_week_checkins where territory_id = place), false);
end $$;

-- Documents, each with the week on whose check-in sheet it stands (`week_ending`). Once a turned-in sheet has counted a document, it stays there as
-- signed. If it was voided since, a second row takes it off again on a later sheet: there, `times` is -1.
create view rn_sheet_documents with (security_invoker = true) as
select id, distributor_id, account_id, visit_id, kind, case when off_week is null then status else 'signed' end as status, doc_date,
       sheet_week as week_ending, document_no, created_at, signed_at, signed_on_paper or off_week is not null as signed_on_paper, delivered_at,
       case when off_week is null then voided_at end as voided_at, times
from (
  select *, week_ending as sheet_week, 1 as times from rn_invoices where claim_week is null
  union all
  select *, claim_week, 1 from rn_invoices where claim_week is not null
  union all
  select *, off_week, -1 from rn_invoices where off_week > coalesce(claim_week, week_ending)) d;

-- Only for pages that were opened on 1.0.0 and not loaded again since.
create view rn_sheet_lines with (security_invoker = true) as
select l.id, invoice_id, d.account_id, week_ending, part_no, description, product_id, qty * times as qty, net_amount * times as net_amount,
       incentive_amount * times as incentive_amount, amount * times as amount
from rn_sheet_documents d join rn_invoice_lines l on l.invoice_id = d.id;

-- Payments, each with the number of its document. A sheet may not have that document, because one check can pay for documents of several pay periods.
-- `is_gone`: the document was deleted.
create view rn_sheet_payments with (security_invoker = true) as
select p.*, i.document_no, p.invoice_id is not null and i.id is null as is_gone from rn_payments p left join rn_invoices i on i.id = p.invoice_id;

-- Payments that were made in an earlier week than the one on whose check-in sheet their document stands (`sheet_week`). Only for pages that were
-- opened on 1.0.0 and not loaded again since.
create view rn_sheet_prepaid with (security_invoker = true) as
select p.*, d.week_ending as sheet_week from rn_sheet_documents d join rn_payments p on p.invoice_id = d.id where p.week_ending < d.week_ending;

-- All that is on check-in sheets for a period, in one answer: read page by page, it would take a hundred requests.
--   p_since, p_end  the first and last day of the period. Agreements on machines are those of these days
--   p_from, p_to    the first and last `week_ending` under which everything else of the period is filed
--   stores          only what belongs to these stores; without it, all that the caller may read
-- In `lines`, only OEM slips have their own lines, because these are priced one by one. Any other document has one line with its sums. Payouts are
-- added up by store, week, method, pot (`payout_type`) and the sheet that has claimed them.
create function private.checkin_period(p_from date, p_to date, p_since date, p_end date, stores uuid[] default null) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
begin
  return (
    with document as materialized (
      select * from rn_sheet_documents where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
    ), line as (
      select d.id, d.id as invoice_id, d.week_ending, '' as part_no, null as description, null::uuid as product_id, times * t.qty as qty,
             times * t.net_amount as net_amount, times * t.incentive_amount as incentive_amount, times * t.amount as amount
      from document d join rn_invoice_totals t on t.invoice_id = d.id
      where kind <> 'oem' and t.lines > 0
      union all
      select l.id, invoice_id, d.week_ending, part_no, description, product_id, times * qty, times * net_amount, times * incentive_amount,
             times * amount
      from document d join rn_invoice_lines l on l.invoice_id = d.id
      where kind = 'oem'
    ), payout as (
      select min(id::text) as id, account_id, week_ending, paid_week, method, payout_type, claimed_on, sum(paid) as paid
      from rn_sheet_payouts where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
      group by account_id, week_ending, paid_week, method, payout_type, claimed_on
    ), call as (
      select id, account_id, account_name, visit_date, week_ending, status, created_at, outcome, outcome_reason
      from rn_visits where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
    ), agreement as materialized (
      select id, account_id, account_name, agreement_date, sheet_date, status, signed_at from rn_equipment_agreements
      where sheet_date between p_since and p_end and (stores is null or account_id = any (stores))
    ), machine as (
      select id, agreement_id, description, part_no, cost from rn_account_equipment where agreement_id = any (array(select id from agreement))
    )
    select json_build_object(
      'accounts', (select coalesce(json_agg(a order by id), '[]') from (
        select id, name, territory_id from accounts
        where distributor_id = private.my_distributor() and (stores is null or id = any (stores))) a),
      'left', (select coalesce(json_agg(l order by until), '[]') from private.left_since(p_from) l),
      -- Whoever worked a store that has left reads its settings no more.
      'lists', (select coalesce(json_agg(s), '[]') from (
        select account_id, price_list_id from rn_account_settings
        where price_list_id is not null and account_id in (select account_id from document where kind = 'oem')) s),
      'allInv', (select coalesce(json_agg(document order by id), '[]') from document),
      'lines', (select coalesce(json_agg(line), '[]') from line),
      'spiff', (select coalesce(json_agg(payout), '[]') from payout),
      'pays', (
        select coalesce(json_agg(p order by id), '[]') from rn_sheet_payments p
        where week_ending between p_from and p_to and (stores is null or account_id = any (stores))),
      'earlier', (
        select coalesce(json_agg(p order by id), '[]') from rn_payments p
        where week_ending < p_from and invoice_id = any (array(select id from document))),
      'visits', (select coalesce(json_agg(call order by id), '[]') from call),
      'agree', (select coalesce(json_agg(agreement order by id), '[]') from agreement),
      'machines', (select coalesce(json_agg(machine), '[]') from machine)));
end $$;

-- Only for pages that were opened on 1.0.0 and not loaded again since.
create function rn_checkin_period(p_from date, p_to date, p_since date, p_end date) returns json language plpgsql stable as $$
begin
  return private.checkin_period(p_from, p_to, p_since, p_end);
end $$;
-- The same of stores that have left a territory, for its sheets: who works there may not read them any more.
create function rn_checkin_left(p_territory uuid, p_from date, p_to date, p_since date, p_end date) returns json
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.checkin_period(p_from, p_to, p_since, p_end, array(
    select l.account_id from private.left_since(p_from) l join accounts a on a.id = l.account_id
    where l.territory_id = p_territory and a.territory_id is distinct from p_territory and p_territory = any (private.worked_territories())));
end $$;
