-- Until which week a territory had turned in its sheets when a store left it. What the store did by then stays on these; the rest goes along.
create table private.left_territories (
  account_id uuid not null references accounts on delete cascade,
  until date not null,
  territory_id uuid not null,
  primary key (account_id, until)
);

create index on private.left_territories (territory_id, until);
