-- Changes with whatever this login's work may have been refused for: who it is, what it may do, which stores it works. By that a device knows
-- when to try again.
create or replace function rn_rights() returns text
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return md5(concat(
    (select m from private.me m),
    (select string_agg(c.capability, ',' order by c.capability) from private.me m join rn_role_capabilities c using (distributor_id, role)),
    (select string_agg(s::text, ',' order by s) from private.worked_accounts() s)));
end $$;
