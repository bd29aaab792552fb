create or replace function private.clear_ink(paper uuid, image text, signed_at timestamptz, given_for text) returns void
language sql security definer set search_path = public, pg_temp as $$
  insert into private.cleared_ink values (paper, private.drawn(image), signed_at, given_for) $$;
