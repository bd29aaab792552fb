-- Gives shelf lines the right product after products were added, deleted or renumbered: the part number of a line may mean another one then.
create or replace function private.resolve_shelves() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  spelled rn_products[];
  distributor uuid;
  numbers text[];
begin
  if tg_op = 'INSERT' then spelled := array(select p from written p);
  elsif tg_op = 'DELETE' then spelled := array(select p from was p);
  else
    spelled := array(select p from written n join was w using (id), lateral (values (n), (w)) v (p)
                     where (n.part_no, n.part_short) is distinct from (w.part_no, w.part_short));
  end if;
  for distributor in select distinct distributor_id from unnest(spelled) loop
    numbers := array(
      select distinct part_no from rn_account_products
      where distributor_id = distributor and private.part_name(null, part_no) = any (array(
        select private.part_name(null, written) from unnest(spelled) p, lateral (values (p.part_no), (p.part_short)) v (written)
        where p.distributor_id = distributor)));
    -- `private.keep_lines` goes by the product that a line has. So it has to run before `private.link_lines`, which may give the line another one.
    if tg_op = 'INSERT' then perform private.keep_lines(distributor, numbers);
    elsif tg_op = 'UPDATE' then
      -- An import changes products and adds new ones in one statement, and this trigger is called for the changed ones first. Numbers that mean a new
      -- product now are left for the second call, which begins with `private.keep_lines`. A product is new if this transaction has written it, and it
      -- is not among the changed ones (`was`).
      numbers := array(
        select number from unnest(numbers) number where not exists (
          select from rn_products p where p.id in (select id from private.product_of(number, distributor))
            and p.xmin = pg_current_xact_id()::xid and p.id not in (select id from was)));
    end if;
    perform private.link_lines(distributor, numbers);
  end loop;
  return null;
end $$;
