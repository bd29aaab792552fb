-- The first row of a store may carry any terms.
create or replace function private.guard_terms() returns trigger language plpgsql as $$
begin
  perform private.check(private.may('approve_term_change'), 'A change of terms needs approval. Ask for it on the account.');
  return new;
end $$;
