-- Either van does without it, as long as nobody has signed for it. Answers the transfer as it stands.
create or replace function rn_transfer_decline(p_id uuid) returns jsonb
language plpgsql as $$
begin
  perform private.hold();
  update rn_stock_docs set status = 'void' where id = p_id and kind = 'transfer' and status = 'draft' and received_at is null;
  return rn_transfer(p_id);
end $$;
