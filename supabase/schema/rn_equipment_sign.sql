-- Signs an agreement or a receipt for the machines that were on it when it was shown (`p_seen`, each with its `id`). Answers what `rn_equipment`
-- does, and `signed`: false if somebody else has signed the paper, or if a machine was added, removed or changed. Then nothing was written. If this
-- login can't see the paper any more, the whole answer is null.
-- The signature is refused if no machine is left on the paper, or if one on a receipt stands at the store again. Machines that were taken back leave
-- an agreement before it is signed.
create or replace function rn_equipment_sign(p_paper uuid, p_seen jsonb, p_ink jsonb) returns jsonb language plpgsql as $$
declare
  papers constant regclass := case when exists (select from rn_equipment_agreements where id = p_paper)
    then 'rn_equipment_agreements' else 'rn_equipment_returns' end;
  ink constant rn_equipment_returns := jsonb_populate_record(null::rn_equipment_returns, p_ink);
  paper rn_equipment_returns;
  signed boolean;
  machines rn_account_equipment[];
  still_there text;
begin
  execute format('select private.enter_store(account_id), private.lock_machines(account_id) from %s where id = $1', papers) using p_paper;
  execute format('select (jsonb_populate_record(null::rn_equipment_returns, to_jsonb(p))).* from %s p where id = $1 for no key update', papers)
    into paper using p_paper;
  if paper.id is null then return null; end if;
  if paper.signature is not null or paper.signed_on_paper then
    signed := (paper.signature, paper.signed_on_paper, paper.signed_name, paper.signed_at)
      is not distinct from (ink.signature, coalesce(ink.signed_on_paper, false), ink.signed_name, ink.signed_at);
  else
    machines := array(select e from rn_account_equipment e where return_id = p_paper or agreement_id = p_paper and removed_on is null);
    signed := not exists (
      select from unnest(machines) e full join jsonb_array_elements(p_seen) seen on e.id = (seen ->> 'id')::uuid
      where (to_jsonb(e) @> seen) is not true);
    if signed then
      select part_no into still_there from unnest(machines) where return_id = p_paper and removed_on is null limit 1;
      perform private.check(machines <> '{}', 'No machine is left on this paper, so there is nothing to sign for.');
      perform private.check(still_there is null, still_there || ' stands at the store again. Collect it on another receipt first.');
      perform private.leave_agreement(p_paper);
      execute format('update %s set signature = $2, signed_on_paper = $3, signed_name = $4, signed_title = $5, signed_at = $6, status = ''signed'', '
        || 'updated_at = now() where id = $1', papers)
        using p_paper, ink.signature, coalesce(ink.signed_on_paper, false), ink.signed_name, ink.signed_title, ink.signed_at;
    end if;
  end if;
  return rn_equipment(paper.account_id) || jsonb_build_object('signed', signed);
end $$;
