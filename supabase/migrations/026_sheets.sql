-- A check-in sheet is read in one answer. When it is turned in, this answer is kept: from then on the sheet shows it, whatever changes in the
-- database.

-- The stores whose work stands on the sheets of a territory (`place`), and from when to when: what is filed later than `after`, up to `until`. A
-- store that has left the territory took along what wasn't turned in by then.
create function private.stays(place uuid) returns table (account_id uuid, after date, until date)
language sql stable security definer set search_path = public, pg_temp as $$
  with store as (
    select id, territory_id from accounts
    where territory_id = place or id in (select account_id from private.left_territories where territory_id = place)
  ), stay as (
    select account_id, until + 3 as until, l.territory_id from private.left_territories l join store s on s.id = l.account_id
    union all
    select id, 'infinity', territory_id from store
  )
  select account_id, after, until
  from (select *, coalesce(lag(until) over (partition by account_id order by until), '-infinity') as after from stay) s
  where territory_id = place $$;

drop function private.checkin_period(date, date, date, date, uuid[]);
-- As before. Turned-in sheets store this answer (`private.sheet_readings`). So it has to hold whatever a sheet shows: anything else would change
-- after the sheet was turned in.
--   place  only what stands on the sheets of this territory, with its lost sales, and the prices for its OEM slips
--   kept   the stored answers of sheets that were turned in for this period, by territory (`rn_checkin_all`). They go into this answer unchanged,
--          because adding them to the finished answer would take as long as reading the rest
create function private.checkin_period(
  p_from date, p_to date, p_since date, p_end date, place uuid default null, stores uuid[] default null, kept json default null) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
begin
  if place is not null then
    stores := array(select distinct account_id from private.stays(place)
                    where until >= p_from and after < p_to and (stores is null or account_id = any (stores)));
  end if;
  return (
    with stay as materialized (
      select * from private.stays(place) where place is not null
    ), document as materialized (
      select * from rn_sheet_documents d
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = d.account_id and week_ending > after and week_ending <= until))
    ), line as materialized (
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
      from rn_sheet_payouts p
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = p.account_id and week_ending > after and week_ending <= until))
      group by account_id, week_ending, paid_week, method, payout_type, claimed_on
    ), call as materialized (
      select id, account_id, account_name, visit_date, week_ending, status, created_at, outcome, outcome_reason from rn_visits v
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = v.account_id and week_ending > after and week_ending <= until))
    ), agreement as materialized (
      select id, account_id, account_name, agreement_date, sheet_date, status, signed_at from rn_equipment_agreements e
      where sheet_date between p_since and p_end and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = e.account_id and sheet_date + 3 > after and sheet_date + 3 <= until))
    ), machine as (
      -- Nobody signs for one as lent that has gone home.
      select id, agreement_id, description, part_no, cost from rn_account_equipment
      where agreement_id = any (array(select id from agreement where signed_at is not null))
        or agreement_id = any (array(select id from agreement)) and removed_on is null
    ), lost as (
      select l.id, visit_id, part_no, lost_qty, lost_unit_value, c.week_ending from call c join rn_visit_lines l on l.visit_id = c.id
      where place is not null and lost_qty is not null and lost_week is null
      union all
      -- Written down after the sheet of their call's week was turned in.
      select id, visit_id, part_no, lost_qty, lost_unit_value, lost_week from rn_visit_lines l
      where place is not null and lost_week between p_from and p_to and account_id = any (stores)
        and exists (select from stay s where s.account_id = l.account_id and lost_week > after and lost_week <= until)
    ), list as materialized (
      -- Whoever worked a store that has left reads its settings no more.
      select account_id, price_list_id from rn_account_settings
      where price_list_id is not null and account_id in (select account_id from document where kind = 'oem')
    )
    select json_build_object(
      'kept', kept,
      'accounts', (select coalesce(json_agg(a order by id), '[]') from (
        select id, name, territory_id,
               case when place is not null then (select internal_kind from rn_account_settings where account_id = accounts.id) end as internal_kind
        from accounts where place is null and distributor_id = private.my_distributor() or place is not null and id = any (stores)) a),
      'left', (select coalesce(json_agg(l order by until), '[]') from private.left_since(p_from) l where place is null),
      'lists', (select coalesce(json_agg(list), '[]') from list),
      'prices', (
        select coalesce(json_agg(p order by effective_from), '[]') from rn_dated_prices p
        where place is not null and price_list_id = any (array(select price_list_id from list))
          and product_id = any (array(select product_id from line))
          and (until is null or until > (select min(doc_date) from document where kind = 'oem'))),
      'allInv', (select coalesce(json_agg(document order by id), '[]') from document),
      'lines', (select coalesce(json_agg(line), '[]') from line),
      'spiff', (select coalesce(json_agg(payout), '[]') from payout),
      'pays', (
        select coalesce(json_agg(p order by id), '[]') from rn_sheet_payments p
        where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
          and (place is null or exists (select from stay s where s.account_id = p.account_id and week_ending > after and week_ending <= until))),
      'earlier', (
        select coalesce(json_agg(p order by id), '[]') from rn_payments p
        where week_ending < p_from and invoice_id = any (array(select id from document))),
      'visits', (select coalesce(json_agg(call order by id), '[]') from call),
      'lost', (select coalesce(json_agg(lost order by id), '[]') from lost),
      'agree', (select coalesce(json_agg(agreement order by id), '[]') from agreement),
      'machines', (select coalesce(json_agg(machine), '[]') from machine)));
end $$;

-- What stood on each check-in sheet when it was turned in (`private.reading_of`). The sheet is shown from here, so it doesn't change afterwards.
create table private.sheet_readings (
  sheet_id uuid primary key references rn_week_checkins on delete cascade,
  reading jsonb not null
);

-- The first `week_ending` under which something is filed that stands on this sheet. That is the first day that the sheet covers (`covers_since`) or,
-- right after another sheet, three days later: what is filed up to three days after the end of a sheet still stands on that one
-- (`private.filed_until`).
create function private.filed_since(sheet rn_week_checkins) returns date language sql stable as $$
  select sheet.covers_since + case when exists (
    select from rn_week_checkins where territory_id = sheet.territory_id and week_ending = sheet.covers_since - 1) then 3 else 0 end $$;

-- All that stands on a check-in sheet, as `private.checkin_period` answers it.
create function private.reading_of(sheet rn_week_checkins) returns jsonb language plpgsql as $$
begin
  return private.checkin_period(
    private.filed_since(sheet), sheet.week_ending + 3, sheet.covers_since, sheet.week_ending, sheet.territory_id);
end $$;

-- Trigger that stores what stands on a check-in sheet when it is turned in (`private.sheet_readings`), and deletes that when the sheet is reopened.
create function private.keep_reading() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from private.sheet_readings where sheet_id = new.id;
  insert into private.sheet_readings
  select id, private.reading_of(c) from rn_week_checkins c where id = new.id and submitted_at is not null;
  return null;
end $$;
create trigger rn_week_checkins_40_reading_new after insert on rn_week_checkins
  for each row when (new.submitted_at is not null) execute function private.keep_reading();
create trigger rn_week_checkins_40_reading after update on rn_week_checkins
  for each row when ((new.submitted_at is null) <> (old.submitted_at is null)) execute function private.keep_reading();

-- The answer for a check-in sheet (`reading`) as this login may read it: `prices` only of price lists that its territories have. `hidden` names the
-- other price lists. `is_kept`: whether this is the answer that was stored when the sheet was turned in.
create function private.shown(reading jsonb, is_kept boolean) returns jsonb language plpgsql stable as $$
declare
  carried constant uuid[] := private.my_price_lists();
begin
  return reading || jsonb_build_object(
    'isKept', is_kept,
    'prices', (select coalesce(jsonb_agg(p order by p ->> 'effective_from'), '[]') from jsonb_array_elements(reading -> 'prices') p
               where ((p ->> 'price_list_id')::uuid = any (carried)) is not false),
    'hidden', (select coalesce(jsonb_agg(distinct l ->> 'price_list_id'), '[]') from jsonb_array_elements(reading -> 'lists') l
               where ((l ->> 'price_list_id')::uuid = any (carried)) is false));
end $$;

-- A territory's check-in sheet for a period: as it was turned in or, while it is open, as things are now. `p_since` and `p_end` are the period's
-- first and last day, `p_from` and `p_to` the days between which its sales and payments are filed.
-- `p_week`: the week that the page shows. It may be open although a later sheet that covers it is turned in. Then the answer is that later sheet, but
-- with the payouts as they are now, because the week's own sheet will get those that no sheet has claimed yet.
create function rn_checkin_sheet(p_territory uuid, p_from date, p_to date, p_since date, p_end date, p_week date default null) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  kept jsonb;
begin
  perform private.check(p_territory = any (private.worked_territories()), 'This territory''s sheet is not yours to read.');
  -- The kept answer is only used if it has the whole period. It may lack the beginning: an open week that its sheet covers takes along all open weeks
  -- before it, if it is turned in by itself.
  select reading into kept from private.sheet_readings join rn_week_checkins on id = sheet_id
  where territory_id = p_territory and week_ending = p_end and p_since >= covers_since - 3;
  if kept is not null and exists (
    select from rn_week_checkins where territory_id = p_territory and week_ending = p_week and submitted_at is null and claim_week is null) then
    kept := kept || jsonb_build_object('spiff', private.checkin_period(p_from, p_to, p_since, p_end, p_territory) -> 'spiff');
  end if;
  return private.shown(coalesce(kept, private.checkin_period(p_from, p_to, p_since, p_end, p_territory)::jsonb), kept is not null);
end $$;

-- For each territory that this login works (`place`), the sheet that was turned in for the whole period. A territory is left out if another week
-- among those of its sheet was turned in by itself, because that week's sheet has some of the period.
create function private.kept_sheets(since date, until date) returns table (place uuid, reading jsonb)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  select c.territory_id, private.shown(r.reading, true) from private.sheet_readings r join rn_week_checkins c on c.id = sheet_id
  where territory_id = any (private.worked_territories()) and week_ending >= until and covers_since <= least(since + 3, until)
    and not exists (select from rn_week_checkins own where own.territory_id = c.territory_id and own.submitted_at is not null
                    and own.week_ending between c.covers_since and c.week_ending - 1);
end $$;

-- The check-in of all territories for a period, whose days are given as for `rn_checkin_sheet`. `kept` has the sheets that were turned in for the
-- period, by territory. The rest of the answer is about all other territories, as things are now.
create function rn_checkin_all(p_from date, p_to date, p_since date, p_end date) returns json language plpgsql stable as $$
declare
  kept json;
  closed uuid[];
begin
  select json_object_agg(place, reading), array_agg(place) into kept, closed from private.kept_sheets(p_since, p_end);
  return private.checkin_period(p_from, p_to, p_since, p_end, null, case when closed is not null then array(
    select id from accounts where (territory_id = any (closed)) is not true
    union select account_id from private.left_since(p_from) where territory_id <> all (closed)) end, kept);
end $$;

-- Sheets that were turned in before this update go on showing what they show today.
insert into private.sheet_readings
select id, private.reading_of(c) from rn_week_checkins c where submitted_at is not null and covers_since is not null;

-- Pages that were opened on 1.0.0 ask for this until they are loaded again, and for `rn_checkin_period`, `rn_sheet_lines` and `rn_sheet_prepaid`. It
-- answers what stands on the territory's sheets, whatever days it is sent.
create or replace function rn_checkin_left(p_territory uuid, p_from date, p_to date, p_since date, p_end date) returns json
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(p_territory = any (private.worked_territories()), 'This territory''s sheet is not yours to read.');
  return private.checkin_period(p_from, p_to, p_since, p_end, p_territory, array(
    select account_id from private.left_since(p_from) l join accounts on id = account_id
    where l.territory_id = p_territory and accounts.territory_id is distinct from p_territory))::jsonb
    || jsonb_build_object('left', (select coalesce(jsonb_agg(l order by until), '[]') from private.left_since(p_from) l));
end $$;

-- Trigger for a check-in sheet that is turned in or reopened. Every dollar that a rep is owed has to stand on one turned-in sheet, and to stay there
-- whatever happens to other sheets. So these rules hold:
--   - A sheet that is turned in claims the payouts and expenses of its weeks, and payouts that were saved late for earlier weeks. It keeps them even
--     if they are moved to another week.
--   - A sheet that is reopened lets go of them.
--   - If a later sheet has claimed a week already, everything of that week stays there, even if the week is then turned in by itself.
create or replace function private.claim_cash() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  before date;
  since date;
  filed date;
  later rn_week_checkins;
  stores uuid[];
  stays boolean;
  began constant date := private.periods_began(new.territory_id);
begin
  -- Cash that is just being written belongs to this sheet, or sees that it is turned in.
  perform pg_advisory_xact_lock(hashtextextended('cash ' || new.territory_id, 0));
  if new.submitted_at is null then
    -- Rings follow the cash again, unless they were typed otherwise.
    update rn_week_checkins set exp_rings = nullif(exp_rings, private.rings_due(new)) where id = new.id and claim_week is null;
    -- The bank's lists of turned-in weeks stay as they are, also those that a store has left behind.
    update rn_spiff_lines set claimed_on = null, list_week = null
    where claimed_on in (select id from rn_week_checkins where territory_id = new.territory_id and submitted_at is null)
      and not private.is_told(list_week, account_id);
    update rn_week_checkins s set claim_week = null
    where territory_id = new.territory_id and submitted_at is null and claim_week is not null and not exists (
      select from rn_week_checkins
      where territory_id = s.territory_id and submitted_at is not null and week_ending between s.week_ending and s.claim_week);
    -- Paper that is void or without ink since is no sale there any more, unless another territory's sheet has taken it off.
    update rn_invoices set off_week = null
    where distributor_id = new.distributor_id and off_week is not null and not private.is_told(coalesce(claim_week, week_ending), account_id)
      and not private.is_told(off_week, account_id);
    return null;
  end if;

  before := (select max(week_ending) from rn_week_checkins
             where territory_id = new.territory_id and submitted_at is not null and week_ending < new.week_ending);
  since := coalesce(before + 1, case when began <= new.week_ending then began end, new.week_ending - 3);
  filed := coalesce(before + 4, since);
  select * into later from rn_week_checkins
  where territory_id = new.territory_id and submitted_at is not null and week_ending > new.week_ending and covers_since <= new.week_ending
  order by week_ending limit 1;
  -- A week that was claimed reaches no further back than the sheet that did: what lies before was let go since, and waits for its own.
  if new.claim_week is not null and later.covers_since > since then
    since := later.covers_since;
    filed := private.filed_since(later);
  end if;
  stores := array(
    select id from accounts where territory_id = new.territory_id
    union select account_id from private.left_territories where territory_id = new.territory_id);
  update rn_week_checkins set covers_since = since where id = new.id;
  update rn_spiff_lines l
  set claimed_on = coalesce(claim.id, new.id),
      claim_week = case when claim.week_ending > new.week_ending then claim.week_ending else l.claim_week end,
      -- What was counted in a week that was closed before stands apart in its list for good.
      list_week = case when l.claimed_on is not null then l.list_week
                       when l.method is distinct from 'cash' and p.paid_week = p.week_ending then p.paid_week end
  from rn_sheet_payouts p
  -- One that was reopened has let go: its store may have moved since.
  left join rn_week_checkins claim on claim.id = p.claimed_on and claim.submitted_at is not null
  where l.id = p.id and p.account_id = any (stores) and private.sheet_of(p.account_id, p.week_ending) = new.territory_id
    and (l.claimed_on is not null or new.claim_week is null)
    and p.week_ending between filed and new.week_ending + 3;
  if new.claim_week is null then
    update rn_week_checkins set claim_week = new.week_ending
    where territory_id = new.territory_id
      and coalesce(claim_week, case when submitted_at is null then week_ending end) between since and new.week_ending - 1;
    update rn_week_checkins set exp_rings = nullif(private.rings_due(new), 0) where id = new.id and exp_rings is null;
  end if;

  -- What a later sheet was turned in for stays on that one. An earlier week that was reopened since is no part of it.
  if later.id is not null then
    filed := greatest(filed, private.filed_since(later));
    -- What a store did that has left in between has no place there any more: it would go onto a sheet of its new territory.
    perform private.check(not exists (
      select from private.left_territories
      where territory_id = new.territory_id and until >= since and private.sheet_of(account_id, later.week_ending) is distinct from new.territory_id),
      format('A store that has left since stands on the sheet of the week ending %s. Reopen that one first.', to_char(later.week_ending, 'MM/DD/YYYY')));
    update rn_payments set week_ending = later.week_ending
    where account_id = any (stores) and week_ending between filed and new.week_ending + 3 and private.sheet_of(account_id, week_ending) = new.territory_id;
    stays := found;
    update rn_invoices set claim_week = later.week_ending
    where account_id = any (stores) and coalesce(claim_week, week_ending) between filed and new.week_ending + 3 and delivered_at is not null
      and private.sheet_of(account_id, coalesce(claim_week, week_ending)) = new.territory_id;
    stays := stays or found;
    update rn_invoices set off_week = later.week_ending
    where account_id = any (stores) and off_week between filed and new.week_ending + 3 and private.sheet_of(account_id, off_week) = new.territory_id;
    stays := stays or found;
    update rn_equipment_agreements set sheet_date = new.week_ending + 1
    where account_id = any (stores) and sheet_date between greatest(since, later.covers_since) and new.week_ending
      and private.sheet_of(account_id, sheet_date + 3) = new.territory_id;
    -- Beneath a third sheet that would go onto the third as soon as the second is reopened.
    perform private.check(not (stays or found) or not exists (
      select from rn_week_checkins
      where territory_id = new.territory_id and submitted_at is not null and week_ending > later.week_ending
        and covers_since between new.week_ending + 1 and later.week_ending),
      format('This week stands on the sheet of the week ending %s. Reopen that one first.', to_char(later.week_ending, 'MM/DD/YYYY')));
  end if;
  return null;
end $$;

-- Trigger for what pages write on check-in sheets. The database itself notes when a sheet was turned in and by whom, the first day that it covers
-- (`covers_since`), and which later sheet has claimed it (`claim_week`): pages can't change that. Nor can they change expenses that a later sheet has
-- claimed.
create or replace function private.keep_claim() returns trigger language plpgsql as $$
begin
  new.claim_week := old.claim_week; new.covers_since := old.covers_since;
  if (new.submitted_at is null) = (old.submitted_at is null) then
    new.submitted_at := old.submitted_at; new.submitted_by := old.submitted_by;
  else
    new.submitted_at := case when new.submitted_at is not null then now() end;
    new.submitted_by := case when new.submitted_at is not null then coalesce(new.submitted_by, auth.uid()) end;
  end if;
  if (new.exp_rings, new.exp_auto, new.exp_travel, new.exp_gas, new.exp_demo)
     is distinct from (old.exp_rings, old.exp_auto, old.exp_travel, old.exp_gas, old.exp_demo) then
    perform private.check_unclaimed(old);
  end if;
  return new;
end $$;

-- As before. Payouts of stores that have left the territory count, too, though the caller may not read them any more (`security definer`).
create or replace function private.rings_due(sheet rn_week_checkins) returns numeric
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return coalesce((select sum(paid) from rn_spiff_lines where claimed_on = sheet.id and method = 'cash'), 0)
    - coalesce((select sum(exp_rings) from rn_week_checkins where territory_id = sheet.territory_id and claim_week = sheet.week_ending), 0);
end $$;

-- Trigger that files a call under its own week or, if that is turned in already, under the open one. Pages and held saves go on naming the week that
-- is turned in, so the call keeps the later week.
create or replace function private.guard_call() returns trigger language plpgsql as $$
declare
  open date;
begin
  -- Saves of what was merged go to the call that took it in: whoever claimed an id would catch them all.
  new.merged := coalesce(old.merged, '{}');
  if new.source = 'app' then
    -- A page that can't tell which day closes the week leaves it out.
    new.week_ending := coalesce(new.week_ending, private.pay_week(new.visit_date, new.distributor_id));
    open := private.open_week(new.week_ending, new.account_id);
    -- Further from its day the week would pass for a slip of the pen.
    if open <= new.visit_date + 60 then new.week_ending := greatest(new.week_ending, least(old.week_ending, open)); end if;
  end if;
  if (new.visit_date, new.week_ending) is distinct from (old.visit_date, old.week_ending) then
    perform private.check_year(greatest(new.visit_date, new.week_ending), new.distributor_id);
  end if;
  return new;
end $$;

-- On which week's check-in sheet a payout stands once it is moved to the week `filed`; null if that is the sheet of `filed` itself. A payout that a
-- sheet has claimed stays there. Any other goes onto the open sheet if `filed` is turned in already. `was`: the payout's week before.
create function private.sheet_week(line rn_spiff_lines, was date, filed date) returns date language plpgsql as $$
begin
  return nullif(case when line.claimed_on is null then private.open_week(filed, line.account_id) else coalesce(line.claim_week, was) end, filed);
end $$;

-- Trigger for payouts: notes the week on whose check-in sheet a payout stands (`claim_week`), if that isn't the week of its run. Refuses payouts
-- whose run or payee belongs to another store.
create or replace function private.spiff_line_store() returns trigger language plpgsql as $$
declare
  filed date;
begin
  -- Pages don't decide on which sheet a payout stands: that follows from its week, and from what was turned in.
  if private.from_page() then
    new.claimed_on := old.claimed_on; new.list_week := old.list_week; new.claim_week := old.claim_week;
    if new.run_id is distinct from old.run_id then
      select week_ending into filed from rn_spiff_runs where id = new.run_id;
      new.claim_week := private.sheet_week(new, (select week_ending from rn_spiff_runs where id = old.run_id), filed);
    end if;
  elsif tg_op = 'INSERT' then
    new.claim_week := coalesce(new.claim_week, (
      select nullif(private.open_week(week_ending, account_id), week_ending) from rn_spiff_runs where id = new.run_id));
  end if;
  perform private.check((tg_op = 'INSERT' or new.account_id = old.account_id)
    and exists (select from rn_spiff_runs r where r.id = new.run_id and r.account_id = new.account_id and r.distributor_id = new.distributor_id),
    'These payouts belong to another store.');
  -- Otherwise, the bank would pay somebody at another store.
  perform private.check(new.employee_id is null or new.employee_id = old.employee_id
    or exists (select from rn_account_employees where id = new.employee_id and account_id = new.account_id),
    'This person belongs to another store.');
  return new;
end $$;
drop trigger rn_spiff_lines_10_store on rn_spiff_lines;
create trigger rn_spiff_lines_10_store
  before insert or update of run_id, account_id, distributor_id, employee_id, claimed_on, claim_week, list_week on rn_spiff_lines
  for each row execute function private.spiff_line_store();

-- When payouts are moved to another week, notes on which check-in sheet they stand after that (`claim_week`).
create function private.run_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_spiff_lines l set claim_week = private.sheet_week(l, old.week_ending, new.week_ending) where run_id = new.id;
  return null;
end $$;
create trigger rn_spiff_runs_30_moved after update of week_ending on rn_spiff_runs
  for each row when (private.from_page() and new.week_ending is distinct from old.week_ending) execute function private.run_moved();

-- As before. Triggers find out on which check-in sheet the payouts stand after that (`private.run_moved`, `private.spiff_line_store`).
create or replace function rn_spiff_move(p_run uuid, p_seen timestamptz, p_lines uuid[], p_stay uuid[], p_week date) returns void language plpgsql as $$
declare
  store constant uuid := (select account_id from rn_spiff_runs where id = p_run);
  run rn_spiff_runs;
  there uuid;
begin
  -- Of a run that is gone nothing is known.
  perform private.work_store(store) where store is not null;
  perform private.lock_payouts(store);
  -- The answer to the first request was lost.
  if p_lines <> '{}' and p_lines <@ array(select id from rn_spiff_lines where run_id in (select id from private.week_runs(store, p_week))) then return; end if;

  select * into run from rn_spiff_runs where id = p_run for update;
  perform private.check(run.week_ending = p_week and p_stay = '{}' or run.updated_at = p_seen
    and array(select id from rn_spiff_lines where run_id = p_run order by id) = array(select unnest(p_lines || p_stay) order by 1),
    'This week was changed elsewhere meanwhile.');
  if p_stay = '{}' then
    update rn_spiff_runs set week_ending = p_week where id = p_run;
    return;
  end if;

  select id into there from private.week_runs(store, p_week) order by run_date, id limit 1;
  if there is null then
    there := gen_random_uuid();
    insert into rn_spiff_runs
    select (jsonb_populate_record(run, jsonb_build_object('id', there, 'week_ending', p_week, 'created_at', now(), 'updated_at', now()))).*;
  end if;
  update rn_spiff_lines set run_id = there where id = any (p_lines);
  -- Whoever still sees them as they were has to look again.
  update rn_spiff_runs set updated_at = now() where id in (p_run, there);
end $$;
