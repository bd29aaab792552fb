-- A visit marks the planned call of its day as done or, if there is none, the last one before. A visit that was opened for goods that came in does so
-- only once somebody has worked on it (`visited_by`). If a visit's day or store is corrected, the call that it had marked is due again.
create or replace function private.make_planned_call() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  made constant uuid := (
    select id from rn_planned_calls
    where account_id = new.account_id and status <> 'skipped' and planned_on <= new.visit_date order by planned_on desc limit 1);
begin
  if tg_op = 'UPDATE' and (old.visit_date, old.account_id) <> (new.visit_date, new.account_id) then
    update rn_planned_calls set status = 'planned', visit_id = null, updated_at = now() where visit_id = new.id and id is distinct from made;
  end if;
  update rn_planned_calls set status = 'done', visit_id = new.id, updated_at = now()
  where status = 'planned' and not exists (select from rn_planned_calls where visit_id = new.id) and id = made;
  return null;
end $$;
