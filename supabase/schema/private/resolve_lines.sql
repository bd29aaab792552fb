-- Gives shelf lines the product that their part number means, if they are new or were changed to another number or product. What the page has sent
-- may be out of date: a product may have been added or renumbered since the page has read the catalogue.
create or replace function private.resolve_lines() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  lines uuid[];
  distributor uuid;
begin
  if tg_op = 'INSERT' then
    lines := array(select id from written);
  else
    lines := array(select n.id from written n join was w on w.id = n.id where (n.product_id, n.part_no) is distinct from (w.product_id, w.part_no));
  end if;
  if lines = '{}' then return null; end if;
  for distributor in select distinct distributor_id from written loop
    perform private.link_lines(distributor, array(select distinct part_no from written where id = any (lines) and distributor_id = distributor));
  end loop;
  return null;
end $$;
