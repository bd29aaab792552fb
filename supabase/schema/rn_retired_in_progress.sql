-- Stores that nobody calls on any more, where a call is still to be finished.
create or replace view rn_retired_in_progress with (security_invoker = true) as
select id, name, territory_id, distributor_id from accounts a
where archived_at is not null and exists (select from rn_visits where account_id = a.id and status = 'open');
