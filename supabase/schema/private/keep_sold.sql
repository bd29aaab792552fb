-- A turned-in sheet keeps what it has counted as sold, whatever becomes of the paper. `off_week`: the week whose sheet takes a void document off
-- again. If only the signature was cleared, it is the week that has counted the document, and nothing is taken off.
create or replace function private.keep_sold() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stands constant date := coalesce(old.claim_week, old.week_ending);
begin
  if new.status <> 'void' and new.signed_at is not null then
    -- The document is signed again. If its week was turned in without it meanwhile, a later sheet counts it.
    if old.off_week is null then new.claim_week := nullif(private.open_week(stands, new.account_id), new.week_ending); end if;
    new.off_week := null;
  elsif old.off_week is not null or old.signed_at is not null and private.is_told(stands, old.account_id) then
    new.off_week := case new.status
      when 'void' then private.open_week(private.pay_week(private.today(new.distributor_id), new.distributor_id), new.account_id) else stands end;
  end if;
  return new;
end $$;
