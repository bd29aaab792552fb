-- Saves a count as a whole, so that nothing of an older one lands among the lines of a newer one, and writes its order onto paper that is still
-- the rep's own. `p_seen`: when the state was saved that its sheet knew; it is not taken over any other. `p_gone`: the lines that it takes off;
-- without them all that it lacks. `p_levels` and `p_joining`: what it changes of the shelf.
-- Answers the call as it stands and, where another state was kept, that state's lines, `by` whom it is, unless it is the caller's, and the moment
-- `now`; else what `private.save_shelf` answers and `followed`, what became of its paper. A save that has landed before changes nothing.
create or replace function rn_visit_save(p_visit jsonb, p_lines jsonb, p_seen timestamptz default null, p_gone uuid[] default null,
  p_levels jsonb default '[]', p_joining jsonb default '[]')
returns jsonb language plpgsql as $$
declare
  call constant uuid := private.standing_call((p_visit ->> 'id')::uuid);
  answer jsonb;
begin
  perform private.enter_store((p_visit ->> 'account_id')::uuid);
  perform private.lock_call(call);
  answer := private.save_call(p_visit, p_lines, p_seen, p_gone);
  if answer ->> 'newer' is null then
    answer := answer || private.save_shelf(p_levels, p_joining);
    answer := answer || jsonb_build_object('followed', private.follow_call(call));
    answer := answer || jsonb_build_object('visit', (select v from rn_visits v where id = call));
  end if;
  return answer;
end $$;
