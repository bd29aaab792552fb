-- A name for records whose author the caller cannot read.
-- Whoever has no name, as the first administrator, goes by the login. So does the Salesperson on paper.
create or replace function rn_person_name(p_id uuid) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((
    select coalesce(p.name, split_part(p.email, '@', 1))
    from private.me m join profiles p on p.distributor_id = m.distributor_id where p.id = p_id and not m.is_store),
    rn_gone_names() ->> p_id::text);
end $$;
