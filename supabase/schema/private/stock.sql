-- What each location holds, kept because a van's movements grow by tens of thousands a year. `name` is what all spellings of a part share, and
-- `last_moved` null where a count has only found the part as it was.
create table private.stock (
  location_id uuid not null references rn_stock_locations on delete cascade,
  part_no text not null,
  name text not null generated always as (private.part_name(null::text, part_no)) stored,
  qty numeric not null,
  last_moved timestamptz,
  known boolean not null,
  primary key (location_id, part_no)
);

create index on private.stock (location_id, name);
