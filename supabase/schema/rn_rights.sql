-- A fingerprint of what the signed-in login may do: it changes with the login's role and territory, the capabilities of its role, and the stores at
-- which it may work. Once it has changed, a device sends again what was refused before.
create or replace function rn_rights() returns text
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return md5(concat(
    (select m from private.me m),
    (select string_agg(c.capability, ',' order by c.capability) from private.me m join rn_role_capabilities c using (distributor_id, role)),
    (select string_agg(s::text, ',' order by s) from private.worked_accounts() s)));
end $$;
