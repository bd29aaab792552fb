-- A rep takes over the delivery of a call from the driver: the call is open again, and the rep bills it at the store. The page has voided the call's
-- paper for the warehouse before that.
create or replace function rn_call_carry(p_visit uuid) returns void language plpgsql as $$
declare
  store constant uuid := (select account_id from rn_visits where id = p_visit);
begin
  perform private.keep_store(store);
  perform private.work_store(store);
  -- With this, a trigger puts the store's special orders in the warehouse onto a load ticket (`private.load_carried`).
  update rn_visits set carried_by_rep = true, status = 'open' where id = p_visit;
  perform private.check(found, 'Your login may not change this call.');
end $$;
