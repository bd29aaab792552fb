-- The territories that stores have left. `until`: the last week that the territory had turned in by then. What the store did up to that week stays on
-- the old territory's check-in sheets, and the rest goes along to the new territory.
create table private.left_territories (
  account_id uuid not null references accounts on delete cascade,
  until date not null,
  territory_id uuid not null,
  primary key (account_id, until)
);

create index on private.left_territories (territory_id, until);
