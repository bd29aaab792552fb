-- Refuses an approval if a value that it replaces has changed since the approver has read it. `since` names these values (`private.set_since`), and
-- is null if there are none.
create or replace function private.refuse_unseen(since text) returns void language plpgsql as $$
begin
  perform private.check(since is null, 'What this would change has been set since you read it. Look at it again, then decide.');
end $$;
