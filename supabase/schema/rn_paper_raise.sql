-- Saves a call and makes all of its paper. `private.raise_paper` explains the parameters and the answer.
create or replace function rn_paper_raise(p_visit uuid, p_docs jsonb default '[]', p_beside uuid[] default '{}', p_save jsonb default null,
  p_requests jsonb default '[]')
returns jsonb language plpgsql as $$
begin
  return private.number_paper(private.raise_paper(p_visit, p_docs, p_beside, p_save, p_requests));
end $$;
