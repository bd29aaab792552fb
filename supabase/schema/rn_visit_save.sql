-- Saves a call as a whole, so that lines of an older save never mix with those of a newer one. Its order is written onto its open paper, and what has
-- changed on the shelf is saved, too.
--   p_seen     `updated_at` of the state that the sheet was made from. If the call has another state by now, that one is kept. Null replaces any
--              older state
--   p_gone     the ids of the lines that the sheet has removed. Null removes all lines that are not in `p_lines`
--   p_levels   changes of the shelf, as `private.save_shelf` takes them
--   p_joining  parts that join the shelf, as `private.save_shelf` takes them
-- Answers the call as `visit`. If another state was kept, nothing is written, and the answer also has
--   newer      the lines of that state
--   by         the name of the person who has saved it; null if that is the caller
--   now        the time by the database's clock
-- Else it has what `private.save_shelf` answers, and `followed`: what became of the paper (`private.follow_call`). A save that has landed before
-- changes nothing.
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
