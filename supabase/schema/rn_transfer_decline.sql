-- Declines a transfer, if the receiving van hasn't signed for it yet. Either van can do so. Answers the transfer as it is now.
create or replace function rn_transfer_decline(p_id uuid) returns jsonb
language plpgsql as $$
begin
  perform private.hold();
  -- If the goods had left already, a trigger makes sure that the sending van has them again (`private.bring_back`).
  update rn_stock_docs set status = 'void' where id = p_id and kind = 'transfer' and status = 'draft' and received_at is null;
  return rn_transfer(p_id);
end $$;
