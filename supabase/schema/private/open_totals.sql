create or replace function private.open_totals() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_invoice_totals (invoice_id, distributor_id, account_id, week_ending)
  values (new.id, new.distributor_id, new.account_id, new.week_ending);
  return null;
end $$;
