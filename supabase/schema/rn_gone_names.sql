-- The names of all logins that were deleted, by their ids. Pages still show them beside what these people have recorded.
create or replace function rn_gone_names() returns jsonb
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select coalesce(jsonb_object_agg(g.id, g.name), '{}') from private.me m join private.gone_logins g using (distributor_id) where not m.is_store);
end $$;
