-- The open calls of a territory whose paper is with the warehouse, and which still owe something (`private.owed`): the rep has more to bill there.
create or replace function rn_calls_owing(p_territory uuid) returns uuid[] language sql stable as $$
  -- `materialized`, so that only these calls are worked out.
  with sent as materialized (
    select v.id from accounts a join rn_visits v on v.account_id = a.id
    where a.territory_id = p_territory and v.status = 'open'
      and exists (select from rn_invoices where visit_id = v.id and status = 'ordered' and delivered_at is null)
  )
  select array(select id from sent where exists (select from private.owed(id) where qty <> 0)) $$;
