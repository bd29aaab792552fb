-- Sets a call's status by its paper: complete once all of it is signed and the call owes nothing, otherwise open. To be called after every change
-- that may matter to this. A call without paper keeps the status that its rep gave it. `was_taken_off`: the call may just have lost its last
-- document. Without paper it is then open again, or complete if the rep had noted that nothing was sold.
-- This also writes on the call's lines what the store got (`private.count_what_went`).
create or replace function private.settle_call(call uuid, was_taken_off boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  visit rn_visits;
  says text;
begin
  -- The call is locked before its paper is read. So if two documents are submitted at once, the second sees the first.
  select * into visit from rn_visits where id = call for no key update;
  -- A call that was closed without a sale is open again if the store has bought something by now, or waits for a credit.
  if visit.outcome is not null and private.has_bought(call) then
    visit.outcome := null; visit.outcome_reason := null; visit.status := 'open';
  end if;
  says := coalesce(private.status_by_paper(call), case when not was_taken_off then visit.status when visit.outcome = 'no_sale' then 'complete' else 'open' end);
  update rn_visits set status = says, outcome = visit.outcome, outcome_reason = visit.outcome_reason
  where id = call and (status, outcome) is distinct from (says, visit.outcome);
  perform private.count_what_went(call);
end $$;
