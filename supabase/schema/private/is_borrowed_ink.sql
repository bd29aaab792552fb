-- Whether a signature was given for something else: it was cleared from this paper, and what is signed now (`signs_for`) isn't what was signed then.
-- A drawing is known by its points, and a signature on a printed copy (`drawn` is null) by its time. An image that the pad hasn't made may show any
-- of the cleared drawings, so it counts as one of them.
create or replace function private.is_borrowed_ink(paper uuid, drawn text, signed timestamptz, signs_for text) returns boolean
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.cleared_ink
    where paper_id = paper and given_for <> signs_for and case when drawn is null then image is null and signed_at = signed
      else image is not null and (private.points(drawn) is null or image = private.drawn(drawn)) end);
end $$;
