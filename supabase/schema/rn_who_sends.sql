-- Who can send held work that the caller may not send. `p_held`: the `id` of each piece of work, the store that it is for (`account_id`), and whether
-- it is `paper`, which takes the capability `invoice`.
-- The answer has, by `id`, the names of those who may send the work now, reps first; null if the store was deleted. It leaves out work that the
-- caller may send.
create or replace function rn_who_sends(p_held jsonb) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (
    select coalesce(jsonb_object_agg(h.id, case when a.id is not null then (
      select coalesce(jsonb_agg(coalesce(p.name, p.email) order by p.role <> 'fieldhand', p.role <> 'sales_manager', p.name), '[]')
      from profiles p
      where p.distributor_id = a.distributor_id and p.retired_at is null and p.role in ('fieldhand', 'sales_manager', 'distributor_admin')
        and (p.role = 'distributor_admin' or p.territory_id = a.territory_id or exists (
          select from role_assignments s
          where s.person_id = p.id and s.role = p.role and s.scope_kind = 'territory' and s.scope_id = a.territory_id
            and private.today(p.distributor_id) between s.starts_on and coalesce(s.ends_on, 'infinity')))
        and (h.paper is not true or exists (
          select from rn_role_capabilities c where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'invoice'))) end), '{}')
    from jsonb_to_recordset(p_held) h (id uuid, account_id uuid, paper boolean)
    left join accounts a on a.id = private.standing_store(h.account_id) and a.distributor_id = private.my_distributor()
    where private.works() and (a.id is null or a.id not in (select * from private.worked_accounts()) or h.paper and not rn_can('invoice')));
end $$;
