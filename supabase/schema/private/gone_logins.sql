create table private.gone_logins (
  id uuid not null primary key,
  distributor_id uuid not null references distributors on delete cascade,
  name text not null
);
