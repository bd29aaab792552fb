-- Documents, each with the week on whose check-in sheet it stands (`week_ending`). Once a turned-in sheet has counted a document, it stays there as
-- signed. If it was voided since, a second row takes it off again on a later sheet: there, `times` is -1.
create or replace view rn_sheet_documents with (security_invoker = true) as
select id, distributor_id, account_id, visit_id, kind, case when off_week is null then status else 'signed' end as status, doc_date,
       sheet_week as week_ending, document_no, created_at, signed_at, signed_on_paper or off_week is not null as signed_on_paper, delivered_at,
       case when off_week is null then voided_at end as voided_at, times
from (
  select *, week_ending as sheet_week, 1 as times from rn_invoices where claim_week is null
  union all
  select *, claim_week, 1 from rn_invoices where claim_week is not null
  union all
  select *, off_week, -1 from rn_invoices where off_week > coalesce(claim_week, week_ending)) d;
