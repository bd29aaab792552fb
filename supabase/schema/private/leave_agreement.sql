-- Takes the machines that the store has given back off an agreement, even if it was printed already. Once it is signed, it keeps them.
create or replace function private.leave_agreement(paper uuid) returns void
language sql security definer set search_path = public, pg_temp as $$
  update rn_account_equipment e set agreement_id = null
  from rn_equipment_agreements a
  where a.id = paper and agreement_id = paper and removed_on is not null and a.signature is null and not a.signed_on_paper
    and e.account_id in (select * from private.worked_accounts()) $$;
