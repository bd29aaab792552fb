-- A line that a call still has to bill or to request, as `private.order_of` answers it.
create type private.call_line as (
  kind text,
  product_kind text,
  part text,
  ordered_as text,
  visit_line_id uuid,
  part_no text,
  product_id uuid,
  description text,
  oem boolean,
  qty numeric,
  unit_price numeric,
  unit_incentive numeric,
  note text
);
