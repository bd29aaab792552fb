-- For what a page hands back unread: whoever knows all but one figure of it would find that out by trying, if it were a plain hash.
create table private.secret (
  words text not null
);
