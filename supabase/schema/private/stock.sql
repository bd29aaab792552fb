-- How much of each part a place holds. Triggers keep this table up to date, because adding up all movements each time would take too long: a van gets
-- tens of thousands a year.
-- `name` is the same for all spellings of a part number. `last_moved` is null if counts have only found the part as it was. `known`: whether the part
-- was ever counted or put there, and not only sold or returned.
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
