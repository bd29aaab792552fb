create or replace function private.keep_run_year() returns trigger language plpgsql as $$
begin
  perform private.check_year(new.week_ending, new.distributor_id);
  return new;
end $$;
