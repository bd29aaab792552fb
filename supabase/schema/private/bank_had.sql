-- What the bank has had of whom and in which week, by each who copied it: nobody's copy takes back another's. It is written from the payouts
-- themselves, and goes along with a store that is moved and with payouts that go to another week, where they would be paid once more.
create table private.bank_had (
  id uuid not null default gen_random_uuid() primary key,
  -- None: copied before anybody wrote down by whom. The next copy takes its place.
  copied_by uuid,
  -- Whoever is taken off the store's people since has had it all the same.
  person_id uuid not null,
  name text not null,
  account_id uuid not null references accounts on delete cascade,
  week_ending date not null,
  payout_type text,
  method text not null,
  amount numeric not null,
  -- When each copy for the bank was made and, of payouts that were moved to another week since, with the list of which one. Older ones don't say it.
  -- With the list of their own week is what an earlier copy had more of somebody than the last one.
  copied_at timestamptz default now(),
  list_week date
);

create index on private.bank_had (week_ending, person_id);
create index on private.bank_had (account_id);
