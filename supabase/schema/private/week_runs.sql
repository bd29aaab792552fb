create or replace function private.week_runs(store uuid, week date) returns setof rn_spiff_runs language sql stable as $$
  select * from rn_spiff_runs where account_id = store and private.counts_in(week_ending, week) order by created_at desc, id $$;
