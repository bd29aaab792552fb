-- Whether the lines of a document are still as somebody has `seen` them, by part and quantity.
create or replace function private.lines_stand(document uuid, seen jsonb) returns boolean
language sql security definer set search_path = public, pg_temp as $$
  with stands as (
    select id, part_no, qty from rn_invoice_lines where invoice_id = document
  ), shown as (
    select id, part_no, qty from jsonb_to_recordset(seen) s (id uuid, part_no text, qty numeric(12,3))
  )
  select not exists ((table stands except table shown) union all (table shown except table stands)) $$;
