-- What the bank was told to pay: how much, to whom and for which week. Each person who copies a week's payouts for the bank has rows of their own
-- (`rn_payouts_copied`), so that one person's copy doesn't replace another's.
-- The amounts come from the payouts in the database, not from the page. The rows stay with a store that moves to another territory, and go along with
-- payouts that are moved to another week. Otherwise these would be paid a second time there.
create table private.bank_had (
  id uuid not null default gen_random_uuid() primary key,
  -- Null if an early version of Fieldhand copied the list: it didn't note who did so. The next copy of the same week replaces such a row.
  copied_by uuid,
  -- No foreign key: somebody who was taken off the store's people has had the money all the same.
  person_id uuid not null,
  name text not null,
  account_id uuid not null references accounts on delete cascade,
  week_ending date not null,
  payout_type text,
  method text not null,
  amount numeric not null,
  -- When the list was copied for the bank. Null for some copies of earlier versions.
  -- `list_week`: if the payout was moved to this week after it was copied, the week whose list it was copied with. If it is this week itself, the row
  -- is about an earlier copy: that one had so much more for the person than the last one.
  copied_at timestamptz default now(),
  list_week date
);

create index on private.bank_had (week_ending, person_id);
create index on private.bank_had (account_id);
