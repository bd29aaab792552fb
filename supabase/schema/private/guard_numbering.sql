-- Trigger that keeps pages from changing the prefix of document numbers and the last number that was given: documents carry both.
create or replace function private.guard_numbering() returns trigger language plpgsql as $$
begin
  perform private.check(
    new.document_prefix is not distinct from old.document_prefix and new.last_document = coalesce(old.last_document, 0),
    'The document prefix is set once, when the distributor is set up.');
  return null;
end $$;
