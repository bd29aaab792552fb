create or replace function private.money(amount numeric) returns text language sql immutable parallel safe as $$
  select coalesce(case when amount < 0 then '-' else '' end || '$' || to_char(abs(amount), 'FM999999990.00'), '—') $$;
