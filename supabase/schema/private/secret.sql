-- The secret that `private.sealed` needs. Each database has its own.
create table private.secret (
  words text not null
);
