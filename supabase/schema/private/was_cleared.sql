-- Whether a signature that a device still holds (`ink`) was on the document already, and has been cleared there since.
create or replace function private.was_cleared(paper uuid, ink jsonb) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.cleared_ink
    where paper_id = paper and signed_at = (ink ->> 'signed_at')::timestamptz and image is not distinct from private.drawn(ink ->> 'signature'));
end $$;
