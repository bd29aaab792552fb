-- What people have typed about a call as a whole: all columns but those that are named here. A new column counts as typed, too.
create or replace function private.typed_about(call rn_visits) returns jsonb language sql stable parallel safe as $$
  select to_jsonb(call) - '{id,distributor_id,account_id,account_name,territory_id,source,status,visited_by,outcome,carried_by_rep,merged,unread,
    created_at,updated_at,heard_until}'::text[] $$;
