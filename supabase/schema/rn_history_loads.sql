-- The version of each distributor's history: any change to what the bundle holds raises it. No login reads it.
create table rn_history_loads (
  distributor_id uuid not null references distributors primary key,
  version bigint not null,
  loaded_at timestamptz not null
);
call private.guard_figures('rn_history_loads');
alter table rn_history_loads enable row level security;
