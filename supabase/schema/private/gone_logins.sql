-- The names of logins that were deleted. `rn_gone_names` answers them.
create table private.gone_logins (
  id uuid not null primary key,
  distributor_id uuid not null references distributors on delete cascade,
  name text not null
);
