-- Stores that were deleted as copies of another store (`kept`). Devices may still hold calls at such a copy: these go to the store that was kept.
create table private.copies (
  id uuid not null primary key,
  kept uuid not null references accounts on delete cascade
);

create index on private.copies (kept);
