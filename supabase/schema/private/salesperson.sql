-- The salesperson on a document: the name that is set for its territory or, without one, somebody's login name. That is the person who raised the
-- document, if they hold the territory, or if the distributor has set `salesperson_from` to 'creator'. Else it's somebody whose home the territory
-- is, else somebody who covers it, and without any of these the person who raised the document after all.
create or replace function private.salesperson(document rn_invoices) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select salesperson from rn_territory_settings where territory_id = document.territory_id and salesperson ~ '\S'), (
    select split_part(p.email, '@', 1)
    from profiles p
    left join rn_distributor_settings s on s.distributor_id = p.distributor_id,
    lateral (select p.id = coalesce(document.raised_by, auth.uid()) as raised,
                    p.role in ('fieldhand', 'sales_manager', 'distributor_admin', 'super_admin', 'admin') and p.retired_at is null as works) w,
    lateral (select w.works and p.territory_id = document.territory_id as home,
                    w.works and exists (select from role_assignments a
                      where a.person_id = p.id and a.role = p.role and a.scope_kind = 'territory' and a.scope_id = document.territory_id
                        and private.today(p.distributor_id) between a.starts_on and coalesce(a.ends_on, 'infinity')) as covers) h
    where p.distributor_id = document.distributor_id and (w.raised or h.home or h.covers)
    order by case when w.raised and (s.salesperson_from = 'creator' or h.home or h.covers) then 1 when h.home then 2 when h.covers then 3 else 4 end,
             array_position(array['fieldhand', 'sales_manager'], p.role), p.name
    limit 1));
end $$;
