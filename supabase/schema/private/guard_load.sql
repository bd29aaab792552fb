-- Refuses steps of a load that are out of turn. The van asks for goods, the warehouse pulls them, a second person verifies, and the van receives
-- them.
create or replace function private.guard_load(was rn_stock_docs, becomes rn_stock_docs) returns void
language plpgsql set search_path = public, pg_temp as $$
begin
  perform private.check(was.status = 'draft', 'This load has already been received.');
  if becomes.pulled_by is distinct from was.pulled_by then
    perform private.check(private.may('pull_bulk'), 'Your role cannot pull a load.');
    perform private.check(was.pulled_by is null, 'This has been signed already.');
  end if;
  if becomes.verified_by is distinct from was.verified_by then
    perform private.check(private.may('verify'), 'Your role cannot verify a pull.');
    perform private.check(was.verified_by is null or becomes.verified_by is null, 'This has been signed already.');
    perform private.check(was.pulled_by is not null, 'It has to be pulled before anyone can verify it.');
    perform private.check(was.pulled_by <> auth.uid() or becomes.verified_by is null, 'You pulled this load, so somebody else verifies it.');
  end if;
  if becomes.discard_requested_by is distinct from was.discard_requested_by then
    perform private.check(was.discard_requested_by is null or becomes.discard_requested_by is null, 'This has been signed already.');
  end if;
  perform private.check(
    (becomes.status, becomes.notes, becomes.discard_requested_by) is not distinct from (was.status, was.notes, was.discard_requested_by)
    or was.location_id = any (private.covered_locations()),
    'This load can no longer be changed.');
  perform private.check(becomes.status = 'draft' or not private.awaits_pull(becomes), 'The warehouse pulls this load first.');
end $$;
