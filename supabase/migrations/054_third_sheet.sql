-- As before. A week can't be turned in if its paper or money would stay on a later sheet whose week a third sheet covers, too: once the later sheet
-- is reopened, all of it would go onto the third.
create or replace function private.claim_cash() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  before date;
  since date;
  filed date;
  reopened rn_week_checkins;
  later rn_week_checkins;
  stores uuid[];
  stays boolean;
  began constant date := private.periods_began(new.territory_id);
begin
  -- With this lock, cash that is being written at the same moment stands on this sheet, or finds that the sheet is turned in.
  perform pg_advisory_xact_lock(hashtextextended('cash ' || new.territory_id, 0));
  if new.submitted_at is null then
    -- The amount for "Rings" (`exp_rings`) follows the cash payouts of the sheet again, unless somebody has typed another one.
    update rn_week_checkins set exp_rings = nullif(exp_rings, private.rings_due(new)) where id = new.id and claim_week is null;
    -- A reopened sheet lets go of its payouts, except for those in the bank's list of a week that is still turned in. That may be a week of a
    -- territory that their store has left.
    update rn_spiff_lines set claimed_on = null, list_week = null
    where claimed_on in (select id from rn_week_checkins where territory_id = new.territory_id and submitted_at is null)
      and not private.is_told(list_week, account_id);
    update rn_week_checkins s set claim_week = null
    where territory_id = new.territory_id and submitted_at is null and claim_week is not null and not exists (
      select from rn_week_checkins
      where territory_id = s.territory_id and submitted_at is not null and week_ending between s.week_ending and s.claim_week);
    -- `off_week` is the sheet that takes a void or unsigned document off the sales. Once the sheet that had counted the document is open again,
    -- nothing has to come off, unless another territory's sheet has taken it off already.
    update rn_invoices set off_week = null
    where distributor_id = new.distributor_id and off_week is not null and not private.is_told(coalesce(claim_week, week_ending), account_id)
      and not private.is_told(off_week, account_id);
    return null;
  end if;

  before := (select max(week_ending) from rn_week_checkins
             where territory_id = new.territory_id and submitted_at is not null and week_ending < new.week_ending);
  since := coalesce(before + 1, case when began <= new.week_ending then began end, new.week_ending - 3);
  filed := coalesce(before + 4, since);
  select * into reopened from rn_week_checkins
  where territory_id = new.territory_id and (submitted_at is null or id = new.id) and week_ending between since and new.week_ending and covers_since < since
  order by covers_since limit 1;
  if found then
    since := reopened.covers_since;
    filed := private.filed_since(reopened);
  end if;
  -- Later sheets that are open no longer cover this week's days.
  update rn_week_checkins set covers_since = new.week_ending + 1
  where territory_id = new.territory_id and submitted_at is null and week_ending > new.week_ending and covers_since <= new.week_ending;
  select * into later from rn_week_checkins
  where territory_id = new.territory_id and submitted_at is not null and week_ending > new.week_ending and covers_since <= new.week_ending
  order by week_ending limit 1;
  -- If a later sheet has claimed this week, this one covers no days before the first day of that sheet. Those earlier days were let go since, and
  -- wait for a sheet of their own.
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
      -- What the bank pays is marked with the week in whose list it stood. A payout that was counted after its week was closed gets no mark, and
      -- stands apart in the list for good.
      list_week = case when l.claimed_on is not null then l.list_week
                       when l.method is distinct from 'cash' and p.paid_week = p.week_ending then p.paid_week end
  from rn_sheet_payouts p
  -- Payouts don't stay claimed by a sheet that is open again, because their store may have moved since.
  left join rn_week_checkins claim on claim.id = p.claimed_on and claim.submitted_at is not null
  where l.id = p.id and p.account_id = any (stores) and private.sheet_of(p.account_id, p.week_ending) = new.territory_id
    and (l.claimed_on is not null or new.claim_week is null)
    and p.week_ending between filed and new.week_ending + 3;
  if new.claim_week is null then
    update rn_week_checkins s set claim_week = new.week_ending
    where territory_id = new.territory_id
      and coalesce(claim_week, case when submitted_at is null then week_ending end) between since and new.week_ending - 1
      and not exists (select from rn_week_checkins where territory_id = s.territory_id and week_ending = s.claim_week and submitted_at is not null);
    update rn_week_checkins set exp_rings = nullif(private.rings_due(new), 0) where id = new.id and exp_rings is null;
  end if;

  -- Paper and money that a later sheet was turned in for stay on that sheet. An earlier week that was reopened since is no part of it.
  if later.id is not null then
    filed := greatest(filed, private.filed_since(later));
    -- If a store has left the territory in between, its paper can't stay on the later sheet: it would go onto a sheet of its new territory.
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
    update rn_equipment_agreements set sheet_date = later.week_ending - 3
    where account_id = any (stores) and sheet_date between greatest(since, later.covers_since) and new.week_ending
      and private.sheet_of(account_id, sheet_date + 3) = new.territory_id;
    -- If a third sheet covers the later sheet's week, too, all of this would go onto the third as soon as the later one is reopened.
    perform private.check(not (stays or found) or not exists (
      select from rn_week_checkins
      where territory_id = new.territory_id and submitted_at is not null and week_ending > later.week_ending
        and covers_since <= later.week_ending),
      format('This week stands on the sheet of the week ending %s. Reopen that one first.', to_char(later.week_ending, 'MM/DD/YYYY')));
  end if;
  return null;
end $$;
