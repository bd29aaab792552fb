-- Refuses steps of a transfer that are out of turn. The sending van signs first, then the receiving one, and then the transfer is posted. Until the
-- receiving van has signed, either may decline.
create or replace function private.guard_transfer(was rn_stock_docs, becomes rn_stock_docs) returns void
language plpgsql set search_path = public, pg_temp as $$
declare
  covered uuid[] := private.covered_locations();
begin
  perform private.check(was.status <> 'void', 'This transfer was declined.');
  perform private.check(becomes.status <> 'void' or becomes.received_at is null, 'This transfer has been signed for, so it cannot be declined.');
  perform private.check(was.status = 'draft', 'This transfer can no longer be changed.');
  if becomes.sent_at is distinct from was.sent_at then
    perform private.check(was.sent_at is null, 'This has been signed already.');
    perform private.check(was.location_id = any (covered), 'Only the van that sends can sign this.');
  end if;
  if becomes.received_at is distinct from was.received_at then
    perform private.check(was.received_at is null, 'This has been signed already.');
    perform private.check(was.counterparty_location_id = any (covered), 'Only the van it goes to can sign for it.');
    perform private.check(was.sent_at is not null, 'The sender has not signed this transfer yet.');
  end if;
  if becomes.status = 'posted' then
    perform private.check(becomes.received_at is not null, 'Both ends sign before a transfer is complete.');
    perform private.check(was.counterparty_location_id = any (covered), 'Only the van it goes to can sign for it.');
    perform private.check(not exists (
      select from rn_stock_doc_lines l
      where l.stock_doc_id = was.id and l.qty_requested > 0
        and not exists (
          select from rn_stock_moves m where m.stock_doc_id = was.id and (m.part_no = l.part_no or m.product_id = l.product_id))),
      'A transfer moves the same goods at both vans.');
  end if;
end $$;
