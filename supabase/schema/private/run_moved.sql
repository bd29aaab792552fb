-- When payouts are moved to another week, notes on which check-in sheet they stand after that (`claim_week`).
create or replace function private.run_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_spiff_lines l set claim_week = private.sheet_week(l, old.week_ending, new.week_ending) where run_id = new.id;
  return null;
end $$;
