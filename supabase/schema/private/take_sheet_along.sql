-- When a store moves to another territory, what its old territory has turned in stays on that territory's check-in sheets. The store takes the rest
-- along, onto open sheets: its new territory may have turned in the same weeks already.
-- The store takes along what is filed under the first three days of its old territory's first period, too. Usually such days belong to
-- the sheet of the week before, but here there is none.
-- Cash that stands on a sheet of the old territory stays there, even while that sheet is open again: the rep who has handed it out gets it
-- back there.
create or replace function private.take_sheet_along() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stays date := private.left_behind(new.id);
  filed date;
  closed date;
begin
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || place, 0)) from unnest(array[old.territory_id, new.territory_id]) place;
  insert into private.left_territories (account_id, until, territory_id)
  select new.id, until, old.territory_id from private.closed_until(old.territory_id) until where until > coalesce(stays, '-infinity');
  stays := coalesce(greatest(private.left_behind(new.id), private.periods_began(old.territory_id) - 1), '-infinity');
  filed := greatest(private.filed_until(private.left_behind(new.id)), stays) + 1;
  closed := private.closed_for(new.id);
  -- If the new territory has turned in nothing yet, its first period begins early enough to have what comes along.
  update territories set periods_began_on = stays + 1
  where id = new.territory_id and periods_began_on > stays + 1 and isfinite(stays) and private.closed_until(id) is null;

  update rn_spiff_lines l set claim_week = nullif(private.open_week(coalesce(l.claim_week, r.week_ending), new.id), r.week_ending)
  from rn_spiff_runs r
  where r.id = l.run_id and l.account_id = new.id
    and (coalesce(l.claim_week, r.week_ending) >= filed or method = 'cash' and private.kept_on(l, r.week_ending) is null);
  update rn_payments set week_ending = private.open_week(week_ending, new.id)
  where account_id = new.id and week_ending between filed and private.filed_until(closed);
  update rn_invoices set claim_week = nullif(private.open_week(coalesce(claim_week, week_ending), new.id), week_ending)
  where account_id = new.id and coalesce(claim_week, week_ending) between filed and private.filed_until(closed) and delivered_at is not null;
  update rn_invoices set off_week = private.open_week(off_week, new.id)
  where account_id = new.id and off_week between filed and private.filed_until(closed);
  update rn_equipment_agreements set sheet_date = closed + 1 where account_id = new.id and sheet_date between stays + 1 and closed;
  return null;
end $$;
