-- When the goods on a line of a load or transfer left the place that gives them; null while they are still there. What was added to a load after the
-- pull leaves when it is pulled itself.
create or replace function private.left_at(doc rn_stock_docs, line rn_stock_doc_lines) returns timestamptz language sql stable as $$
  select case doc.kind
    when 'transfer' then doc.sent_at
    when 'load' then coalesce(line.pulled_at, case when line.created_at <= doc.pulled_at then doc.pulled_at end) end $$;
