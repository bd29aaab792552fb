create or replace function private.next_number(distributor uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  number text;
begin
  update rn_distributor_settings set last_document = last_document + 1 where distributor_id = distributor
    returning document_prefix || '-' || lpad(last_document::text, greatest(6, length(last_document::text)), '0') into number;
  return number;
end $$;
