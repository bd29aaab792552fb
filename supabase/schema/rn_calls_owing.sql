-- Which of these calls still owe something (`private.owed`). Their paper may be with the warehouse, and the rep has more to bill all the same.
create or replace function rn_calls_owing(p_visits uuid[]) returns uuid[] language sql stable as $$
  select array(select id from unnest(p_visits) id where exists (select from private.owed(id) where qty <> 0)) $$;
