-- A fingerprint of what a signature on an agreement or a receipt is given for: the machines on it, and how they went out or came back. Serial
-- numbers, descriptions and notes don't count, because they may be corrected afterwards.
create or replace function private.machines_on(paper uuid) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select md5(concat(jsonb_agg(to_jsonb(e) - '{serial_no,description,note,updated_at}'::text[] order by id)))
  from rn_account_equipment e where paper in (agreement_id, return_id) $$;
