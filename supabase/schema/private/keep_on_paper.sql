-- Notes a machine in `undone` of its receipt, before the machine goes onto another one. The first receipt was signed or printed with this machine,
-- and still has to list it.
create or replace function private.keep_on_paper(machine rn_account_equipment) returns void
language sql security definer set search_path = public, pg_temp as $$
  update rn_equipment_returns set undone = undone || to_jsonb(machine) where id = machine.return_id $$;
