-- The answer for a check-in sheet (`reading`) as this login may read it: `prices` only of price lists that its territories have. `hidden` names the
-- other price lists. `is_kept`: whether this is the answer that was stored when the sheet was turned in.
create or replace function private.shown(reading jsonb, is_kept boolean) returns jsonb language plpgsql stable as $$
declare
  carried constant uuid[] := private.my_price_lists();
begin
  return reading || jsonb_build_object(
    'isKept', is_kept,
    'prices', (select coalesce(jsonb_agg(p order by p ->> 'effective_from'), '[]') from jsonb_array_elements(reading -> 'prices') p
               where ((p ->> 'price_list_id')::uuid = any (carried)) is not false),
    'hidden', (select coalesce(jsonb_agg(distinct l ->> 'price_list_id'), '[]') from jsonb_array_elements(reading -> 'lists') l
               where ((l ->> 'price_list_id')::uuid = any (carried)) is false));
end $$;
