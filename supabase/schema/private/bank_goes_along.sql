-- When payouts (`lines`) are moved from the week `was` to another `week`, moves what the bank has had of them (`private.bank_had`), too. If the bank
-- has had less than all payouts of a person in the week `was`, what it has had counts first for those that stay.
-- What is moved keeps the time of its copy (`copied_at`) and the week of the list that it was copied with (`list_week`).
create or replace function private.bank_goes_along(store uuid, lines uuid[], was date, week date) returns void
language sql security definer set search_path = public, pg_temp as $$
  with payout as (
    select employee_id as person_id, payout_type, method, coalesce(sum(paid) filter (where id = any (lines)), 0) as goes,
           coalesce(sum(paid) filter (where id <> all (lines)), 0) as stays
    from rn_spiff_lines where run_id in (select id from private.week_runs(store, was)) group by 1, 2, 3
  ), going as (
    -- What the bank has had with the list of the new `week` goes first: these payouts had been moved from there to the week `was`.
    select h.id, least(amount, least(goes, greatest(sum(amount) filter (where list_week = week) over own, sum(amount) over own - stays))
                               - sum(amount) over (own order by list_week is distinct from week, h.id) + amount) as going
    from private.bank_had h join payout p on p.person_id = h.person_id and (p.payout_type, p.method) is not distinct from (h.payout_type, h.method)
    where private.counts_in(h.week_ending, was)
    window own as (partition by copied_by, h.person_id, h.payout_type, h.method)
  ), had as (
    update private.bank_had h set amount = amount - going from going where h.id = going.id and going > 0 returning h.*, going
  )
  insert into private.bank_had (copied_by, copied_at, list_week, person_id, name, account_id, week_ending, payout_type, method, amount)
  select copied_by, copied_at, nullif(coalesce(list_week, was), week), person_id, name, account_id, week, payout_type, method, going from had $$;
