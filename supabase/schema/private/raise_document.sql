-- Makes one document of a call, or finds the one that stands for it.
create or replace function private.raise_document(call uuid, asked jsonb, beside uuid[], out id uuid, out made boolean)
language plpgsql as $$
declare
  head constant rn_invoices := jsonb_populate_record(null::rn_invoices, asked -> 'head');
  lines constant jsonb := coalesce(asked -> 'lines', '[]');
  standing uuid[];
  free uuid[];
  beside_delivery boolean;
begin
  id := head.id;
  made := head.kind is not null;
  if made and exists (select from rn_invoices i where i.id = head.id) then
    -- It landed before, perhaps without its ink: that goes onto the lines that were signed for.
    if asked -> 'ink' <> 'null' and private.state_of_lines(head.id) = 'open' then delete from rn_invoice_lines where invoice_id = head.id; end if;
    -- Or without its lines: older devices send those by themselves. Void paper may have lost them since.
    if not exists (select from rn_invoice_lines where invoice_id = head.id)
      and exists (select from rn_invoices i where i.id = head.id and status <> 'void') then
      perform private.write_rows('rn_invoice_lines', lines);
    end if;
    return;
  end if;

  standing := array(
    select i.id from rn_invoices i
    where i.visit_id = call and i.status <> 'void' and case when made
      then i.id <> all (beside) and (i.kind, coalesce(i.product_kind, 'product')) = (head.kind, coalesce(head.product_kind, 'product'))
      else i.id = head.id end
    order by i.status = 'signed', i.created_at, i.id);
  free := array(
    select i.id from unnest(standing) with ordinality s (id, nth) join rn_invoices i using (id)
    where private.state_of_lines(i.id) = 'open' and not (made and private.is_again(i)) order by nth);
  beside_delivery := free <> '{}' and head.status is distinct from 'ordered'
    and not exists (select from rn_invoices i where i.id = any (free) and i.status <> 'ordered');
  -- Paper that somebody has signed for is made whatever stands, and more is billed beside what is fixed. Where nothing more is ordered, somebody
  -- has agreed to a second set.
  if made and (standing = '{}' or asked -> 'ink' <> 'null' or (free = '{}' or beside_delivery) and private.is_owed(call, head, beside_delivery)) then
    perform private.write_rows('rn_invoices', jsonb_build_array(asked -> 'head' || jsonb_build_object('visit_id', call,
      'account_id', private.standing_store(head.account_id), 'again', standing = '{}' and beside <> '{}' and not private.is_owed(call, head))));
    -- What both could bill is the delivery's already: the rest is written as the call is followed.
    if not beside_delivery or asked -> 'ink' <> 'null' then perform private.write_rows('rn_invoice_lines', lines); end if;
    return;
  end if;

  made := false;
  -- Of several that are still the rep's own nobody can tell which is meant.
  id := coalesce(free[1], standing[1], id);
  if cardinality(free) = 1 then
    update rn_invoices i set status = 'ordered', ordered_at = head.ordered_at
    where i.id = free[1] and head.status = 'ordered' and i.status = 'draft' and i.kind <> 'credit';
  end if;
end $$;
