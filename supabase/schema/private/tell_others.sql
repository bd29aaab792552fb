-- Tells the people who made these documents, except for the one who is saving now, that the call's paper bills more than the call orders. If two of
-- the documents bill the same goods, the office is told, too (`billed_twice`), and has to settle it.
create or replace function private.tell_others(documents uuid[]) returns void language sql security definer set search_path = public, pg_temp as $$
  update rn_invoices i set unread_by = case when raised_by <> auth.uid() then raised_by else unread_by end, billed_twice = exists (
    select from private.billed_on(visit_id, '{}') own join private.billed_on(visit_id, '{}') other using (part, back)
    where own.document = i.id and other.document <> i.id and other.document = any (documents))
  where id = any (documents) $$;
