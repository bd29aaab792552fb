-- The name of the person who has made a record, also if the caller may not read that person's login, and if the login was deleted. Null if the caller
-- is a store's login.
-- Somebody without a name, such as the first administrator, is called by the part of their e-mail address before the @, like the
-- salesperson on documents.
create or replace function rn_person_name(p_id uuid) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((
    select coalesce(p.name, split_part(p.email, '@', 1))
    from private.me m join profiles p on p.distributor_id = m.distributor_id where p.id = p_id and not m.is_store),
    rn_gone_names() ->> p_id::text);
end $$;
