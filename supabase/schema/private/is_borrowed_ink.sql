-- The same drawing again, or the same moment of a printed copy's signature, once it was given for something else. What no pad has made may be that
-- drawing, too.
create or replace function private.is_borrowed_ink(paper uuid, drawn text, signed timestamptz, signs_for text) returns boolean
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.cleared_ink
    where paper_id = paper and given_for <> signs_for and case when drawn is null then image is null and signed_at = signed
      else image is not null and (private.points(drawn) is null or image = private.drawn(drawn)) end);
end $$;
