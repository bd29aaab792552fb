-- Trigger for what pages write on check-in sheets. The database itself notes when a sheet was turned in and by whom, the first day that it covers
-- (`covers_since`), and which later sheet has claimed it (`claim_week`): pages can't change that. Nor can they change expenses that a later sheet has
-- claimed.
create or replace function private.keep_claim() returns trigger language plpgsql as $$
begin
  new.claim_week := old.claim_week; new.covers_since := old.covers_since;
  if (new.submitted_at is null) = (old.submitted_at is null) then
    new.submitted_at := old.submitted_at; new.submitted_by := old.submitted_by;
  else
    new.submitted_at := case when new.submitted_at is not null then now() end;
    new.submitted_by := case when new.submitted_at is not null then coalesce(new.submitted_by, auth.uid()) end;
  end if;
  if (new.exp_rings, new.exp_auto, new.exp_travel, new.exp_gas, new.exp_demo)
     is distinct from (old.exp_rings, old.exp_auto, old.exp_travel, old.exp_gas, old.exp_demo) then
    perform private.check_unclaimed(old);
  end if;
  return new;
end $$;
