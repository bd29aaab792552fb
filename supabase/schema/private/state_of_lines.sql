-- What may still change on the lines of a document:
--   open    everything
--   pulled  somebody else has pulled the goods: notes and serial numbers. The warehouse can also lower quantities
--   issued  the goods have left: notes and serial numbers, even after the signature was cleared
--   closed  nothing
-- The document is locked. So a signature, a pull or an issue waits for the line that is being written, and the line for them.
create or replace function private.state_of_lines(document uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return (
    select case when status in ('signed', 'void') or signature is not null or signed_on_paper or warehouse_confirmed_at is not null then 'closed'
                when status = 'issued' or delivered_at is not null then 'issued' when pulled_by <> auth.uid() then 'pulled' else 'open' end
    from rn_invoices where id = document for share);
end $$;
