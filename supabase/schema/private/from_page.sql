-- Guards bind what a client itself writes. Effects and functions that run as their owner pass them.
create or replace function private.from_page() returns boolean language sql stable parallel safe as $$
  select current_user = 'authenticated' $$;
