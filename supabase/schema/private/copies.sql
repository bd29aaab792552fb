-- Stores that went as the copy of another one: devices may still hold calls on them, which go to the store that was kept.
create table private.copies (
  id uuid not null primary key,
  kept uuid not null references accounts on delete cascade
);

create index on private.copies (kept);
