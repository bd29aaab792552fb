-- How many units of a part to load if `need` are needed. Where more than half a case would be loose units, that case is loaded whole.
create or replace function private.load_qty(need numeric, case_qty integer) returns numeric language sql immutable parallel safe as $$
  select case
    when case_qty >= 2 and need % case_qty > case_qty / 2.0 then ceil(need / case_qty) * case_qty
    else ceil(need) end $$;
