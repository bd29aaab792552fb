-- Signatures that were cleared, from documents and from the agreements and receipts of machines. `image`: a hash of the drawing (`private.drawn`), or
-- null if a printed copy was signed. `given_for`: a hash of what was signed.
create table private.cleared_ink (
  paper_id uuid not null,
  image text,
  signed_at timestamptz,
  given_for text not null
);

create index on private.cleared_ink (paper_id);
