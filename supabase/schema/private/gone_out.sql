-- How an agreement or a receipt has left the rep's hands: `signed`, or `printed` for the shop's own copy. Null while it has not.
create or replace function private.gone_out(paper uuid) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select case when signature is not null or signed_on_paper then 'signed' when printed_at is not null then 'printed' end
  from (select id, signature, signed_on_paper, printed_at from rn_equipment_agreements
        union all select id, signature, signed_on_paper, printed_at from rn_equipment_returns) p
  where id = paper $$;
