-- `since` names what an approver has read and somebody has set anew.
create or replace function private.refuse_unseen(since text) returns void language plpgsql as $$
begin
  perform private.check(since is null, 'What this would change has been set since you read it. Look at it again, then decide.');
end $$;
