create or replace function private.file_totals() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_invoice_totals set week_ending = new.week_ending where invoice_id = new.id;
  return null;
end $$;
