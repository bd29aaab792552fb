-- When a visit is deleted, the planned call that it had marked as done is due again, unless another visit counts for it: the one that the deleted
-- visit was merged into, or one that was made on the planned day or later, but before the store's next planned call.
create or replace function private.reopen_planned_call() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  select id into new.visit_id from rn_visits where id = private.standing_call(old.visit_id);
  if new.visit_id is null then
    select id into new.visit_id from rn_visits v
    where account_id = new.account_id and visited_by is not null and visit_date >= new.planned_on and not exists (
      select from rn_planned_calls c
      where c.visit_id = v.id or c.account_id = v.account_id and status <> 'skipped' and planned_on > new.planned_on and planned_on <= visit_date)
    order by visit_date, id limit 1;
  end if;
  if new.visit_id is null then new.status := 'planned'; end if;
  return new;
end $$;
