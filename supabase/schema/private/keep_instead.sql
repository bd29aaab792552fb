-- Called before `copy` is deleted as a copy of `store`. From then on, calls that devices still hold for `copy` go to the kept store
-- (`private.copies`), and so do those for stores that were deleted as copies of `copy`. The copy's sales of earlier years (`rn_history_months` and
-- the like) count at the kept store, too, unless that has some of its own.
-- What the bank has had for the copy's people (`private.bank_had`) counts at the kept store from then on.
create or replace function private.keep_instead(copy uuid, store uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(private.is_admin() and 2 = (
    select count(*) from accounts where id in (copy, store) and distributor_id = private.my_distributor()), 'That store is outside your reach.');
  update private.copies set kept = store where kept = copy;
  insert into private.copies values (copy, store) on conflict (id) do update set kept = store;
  update private.bank_had set account_id = store where account_id = copy;
  if not exists (select from rn_history_months where account_id = store) then
    update rn_history_months h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
    update rn_history_products h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
    update rn_history_visits h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
  end if;
end $$;
