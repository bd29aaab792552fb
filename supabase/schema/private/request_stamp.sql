-- Writes down who has made a request and who has decided about it, each with the time on the database's clock. The status follows from these times.
create or replace function private.request_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  me uuid := auth.uid();
  sent jsonb := to_jsonb(new);
begin
  if tg_op = 'INSERT' and sent ? 'account_name' then
    select territory_id, name into new.territory_id, new.account_name from accounts where id = new.account_id;
  end if;
  -- Without a login, the given values stay. So do those of a new row that has an approver already: it's the rest of a special order that was split
  -- (`private.split_special_order`).
  if me is not null and (tg_op = 'UPDATE' or new.approved_by is null) then
    if tg_op = 'INSERT' then new.requested_at := now(); new.raised_by := me; new.updated_at := now(); end if;
    if new.approved_at is distinct from old.approved_at then new.approved_at := now(); new.approved_by := me; end if;
    if new.declined_at is distinct from old.declined_at then new.declined_at := now(); new.declined_by := me; end if;
    if new.revoked_at is distinct from old.revoked_at then new.revoked_at := now(); new.revoked_by := me; end if;
  end if;
  new.status := case
    when new.revoked_at is not null then 'revoked'
    when new.declined_at is not null then 'declined'
    when sent ->> 'fulfilled_at' is not null then 'fulfilled'
    when new.approved_at is not null then 'approved'
    else 'requested' end;
  if tg_op = 'UPDATE' and new is distinct from old then new.updated_at := now(); end if;
  return new;
end $$;
