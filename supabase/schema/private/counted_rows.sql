-- The counted rows of a count sheet, each with the stock of its part. Rows that were not counted are left out. `sheet` has rows with `part_no`,
-- `counted` and `seen`: the stock that the sheet has shown, by each spelling of the part number, such as `{"0012": 3, "12": 1}`.
--   was   the stock that the sheet has shown, all spellings together
--   held  what the place holds now. A spelling that is new since then belongs to the row of its product
--   own   by how much the count `doc` itself has changed the stock, if it was posted before. If `held` less `own` differs from `was`, something else
--         has changed it since the sheet was shown
create or replace function private.counted_rows(place uuid, doc uuid, sheet jsonb)
returns table (part_no text, product_id uuid, counted numeric, was numeric, held numeric, own numeric)
language sql stable set search_path = public, pg_temp as $$
  with line as materialized (
    select l.part_no, p.id as product_id, round(l.counted, 3) as counted, l.seen, private.part_name(p.part_no, l.part_no) as product
    from jsonb_to_recordset(sheet) l (part_no text, counted numeric, seen jsonb)
    left join private.product_of(l.part_no) p on true
  ), shown as materialized (
    select l.part_no, s.key as spelling, s.value::numeric as on_hand from line l, jsonb_each_text(l.seen) s
  ), held as (
    select coalesce(s.part_no, l.part_no) as part_no, sum(m.qty) as qty, sum(m.own) as own
    from (
      select part_no, on_hand as qty, coalesce(moved.qty, 0) as own
      from rn_stock_on_hand
      left join (select part_no, sum(qty) as qty from rn_stock_moves where stock_doc_id = doc and location_id = place group by part_no) moved
        using (part_no)
      where location_id = place
    ) m
    left join shown s on s.spelling = m.part_no
    left join lateral (select part_no from private.product_of(m.part_no) where s.spelling is null) p on true
    left join (select distinct on (product) product, part_no from line order by product, part_no) l
      on s.spelling is null and l.product = private.part_name(p.part_no, m.part_no)
    group by 1
  )
  select l.part_no, l.product_id, l.counted, coalesce((select sum(on_hand) from shown s where s.part_no = l.part_no), 0),
         coalesce(h.qty, 0), coalesce(h.own, 0)
  from line l left join held h using (part_no)
  where l.counted < 'Infinity' $$;
