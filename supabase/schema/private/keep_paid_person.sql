-- People who have been paid can't be deleted, because their row has the number of the account that the money goes to. Admins may delete them: they
-- clear test data, and that deletes people before their payouts.
create or replace function private.keep_paid_person() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin() or not exists (select from rn_spiff_lines where employee_id = old.id),
    format('%s has been paid meanwhile. Save again, and they are retired.', old.name));
  return old;
end $$;
