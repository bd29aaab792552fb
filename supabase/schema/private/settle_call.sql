-- Brings a call to what its paper says, after whatever may have changed that. One without paper stays as its rep left it, unless some was taken off.
-- Has its lines say what went.
create or replace function private.settle_call(call uuid, was_taken_off boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  visit rn_visits;
  says text;
begin
  -- Locked before its paper is read, so that of two documents submitted at once the second sees the first.
  select * into visit from rn_visits where id = call for no key update;
  -- Closed for want of a sale it is open again.
  if visit.outcome is not null and private.has_bought(call) then
    visit.outcome := null; visit.outcome_reason := null; visit.status := 'open';
  end if;
  says := coalesce(private.status_by_paper(call), case when not was_taken_off then visit.status when visit.outcome = 'no_sale' then 'complete' else 'open' end);
  update rn_visits set status = says, outcome = visit.outcome, outcome_reason = visit.outcome_reason
  where id = call and (status, outcome) is distinct from (says, visit.outcome);
  perform private.count_what_went(call);
end $$;
