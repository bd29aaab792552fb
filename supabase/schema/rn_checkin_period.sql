-- Only for pages that were opened on 1.0.0 and not loaded again since.
create or replace function rn_checkin_period(p_from date, p_to date, p_since date, p_end date) returns json language plpgsql stable as $$
begin
  return private.checkin_period(p_from, p_to, p_since, p_end);
end $$;
