-- Guards what pages write to a machine at a store. Its part number and its store never change. Once its agreement is signed or printed, only the
-- columns in `free` can change. Once its receipt is signed or printed, what the receipt says about the machine can't change either.
create or replace function private.guard_machine() returns trigger language plpgsql as $$
declare
  -- What can still change once a machine's agreement is signed or printed: its description, serial number and note, and how it comes back.
  free constant text[] := '{description,serial_no,note,return_id,removed_on,returned_condition,fittings_complete,fittings_missing,removed_note,updated_at}';
  agreement constant text := case when tg_op = 'UPDATE' then private.gone_out(old.agreement_id) end;
  receipt constant text := case when tg_op = 'UPDATE' then private.gone_out(old.return_id) end;
begin
  -- A machine keeps its part number, its store and its territory: they decide what comes back, and onto which van.
  if tg_op = 'UPDATE' then
    new.part_no := old.part_no; new.territory_id := old.territory_id;
    new.account_id := old.account_id; new.account_name := old.account_name;
  end if;
  -- Only `private.hand_over_machines` notes on which invoice a machine was sold. It deletes an invoice's machines when the invoice is voided, and
  -- adds the sold ones only if the invoice has none yet. So a machine that a page had put on the invoice would be deleted, or keep the sold ones out.
  new.invoice_id := old.invoice_id;
  if agreement is not null then
    perform private.check(new.agreement_id is not distinct from old.agreement_id,
      format('This machine is on a %s agreement and stays on it.', agreement));
    perform private.check(to_jsonb(new) - free = to_jsonb(old) - free,
      format('This machine is on a %s agreement, so its figures can no longer change.', agreement));
  end if;
  -- A machine whose return was undone is at the store again. It stays on its signed or printed receipt until it comes back on another one.
  if receipt is not null then
    if old.removed_on is null and new.return_id <> old.return_id then
      perform private.keep_on_paper(old);
    else
      perform private.check(
        (new.return_id, new.returned_condition, new.fittings_complete, new.fittings_missing, new.removed_note)
          is not distinct from (old.return_id, old.returned_condition, old.fittings_complete, old.fittings_missing, old.removed_note),
        format('%s is on a %s receipt and stays on it. %s the machine returned on its own line.', old.part_no, receipt,
          case receipt when 'signed' then 'Clear that signature first, or mark' else 'Mark' end));
    end if;
  end if;
  if new.agreement_id <> old.agreement_id or old.agreement_id is null and new.agreement_id is not null then
    perform private.join_paper('rn_equipment_agreements', new.agreement_id, new.account_id);
  end if;
  if new.return_id <> old.return_id or old.return_id is null and new.return_id is not null then
    perform private.join_paper('rn_equipment_returns', new.return_id, new.account_id);
  end if;
  return new;
end $$;
