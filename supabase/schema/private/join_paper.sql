-- Checks that a machine at `store` may go onto an agreement or a receipt (`papers`: the table that has it). The paper has to be this store's, and
-- neither signed nor printed yet. It is locked until the machine is on it, because somebody may be signing it.
create or replace function private.join_paper(papers regclass, paper uuid, store uuid) returns void language plpgsql as $$
declare
  held uuid;
  state text;
begin
  execute format('select id from %s where id = $1 and account_id = $2 for share', papers) into held using paper, store;
  perform private.check(held is not null, 'This paper is for machines at another store.');
  state := private.gone_out(paper);
  perform private.check(state is null, format('This paper is %s already, so no machine can join it.', state));
end $$;
