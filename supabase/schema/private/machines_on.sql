-- What somebody signs for: which machines there are, and how they went out or came back.
create or replace function private.machines_on(paper uuid) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select md5(concat(jsonb_agg(to_jsonb(e) - '{serial_no,description,note,updated_at}'::text[] order by id)))
  from rn_account_equipment e where paper in (agreement_id, return_id) $$;
