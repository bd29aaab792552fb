-- Joins those of the pieces that are not blank. Null if all are.
create or replace function private.joined(separator text, variadic pieces text[]) returns text language sql immutable parallel safe as $$
  select string_agg(btrim(piece), separator order by place) from unnest(pieces) with ordinality p (piece, place) where piece ~ '\S' $$;
