-- Ink that was taken off again, from documents and from the paper of machines, and what it was given for.
create table private.cleared_ink (
  paper_id uuid not null,
  image text,
  signed_at timestamptz,
  given_for text not null
);

create index on private.cleared_ink (paper_id);
