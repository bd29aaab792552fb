-- Trigger that refuses to change a store's terms of payment without the capability `approve_term_change`. Terms that come with the store's first
-- settings need no approval.
create or replace function private.guard_terms() returns trigger language plpgsql as $$
begin
  perform private.check(private.may('approve_term_change'), 'A change of terms needs approval. Ask for it on the account.');
  return new;
end $$;
