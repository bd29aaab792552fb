-- When products are added or renumbered, lines of open calls that had no product may get one. Their `product_id` is written as null again, and
-- `private.keep_visit_line` then looks for the product. The open paper of these calls is rewritten, because parts that the manufacturer bills belong
-- on a document of their own.
create or replace function private.resolve_open_calls() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  call uuid;
begin
  if tg_op = 'UPDATE' then
    if not exists (select id, part_no, part_short from written except select id, part_no, part_short from was) then return null; end if;
  end if;
  for call in
    with touched as (
      update rn_visit_lines l set product_id = null from rn_visits v
      where v.id = l.visit_id and v.status = 'open' and l.product_id is null and v.distributor_id in (select distributor_id from written)
      returning l.visit_id, l.product_id)
    select distinct visit_id from touched where product_id is not null
  loop
    perform private.follow_call(call);
  end loop;
  return null;
end $$;
