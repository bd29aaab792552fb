-- The version of each distributor's history of earlier years. Every write to `rn_history_months` or `rn_history_products` raises it. No login reads
-- this table: pages ask `rn_history_version`.
create table rn_history_loads (
  distributor_id uuid not null references distributors primary key,
  version bigint not null,
  loaded_at timestamptz not null
);
call private.guard_figures('rn_history_loads');
alter table rn_history_loads enable row level security;
