-- Adds the person who has signed to the store's parts people. Logins that don't do a rep's work, such as drivers', add nobody. Answers '' if the
-- person was added, null if nobody had to be, and otherwise the sentence why it failed. `signature`: the id of the signature. The person gets the
-- same id, so that nobody is added twice if the request is sent again.
create or replace function private.remember_signer(store uuid, signature uuid, signed_by text) returns text language plpgsql as $$
declare
  typed constant text := btrim(regexp_replace(signed_by, '\s+', ' ', 'g'));
begin
  if exists (select from rn_account_employees where id = signature) then return ''; end if;
  if not private.works() or private.bare_name(typed) = '' is not false
    or exists (select from rn_account_employees where account_id = store and private.bare_name(name) = private.bare_name(typed)) then
    return null;
  end if;
  insert into rn_account_employees (id, distributor_id, account_id, name, kind, sort, source)
  select coalesce(signature, gen_random_uuid()), distributor_id, store, typed, 'parts',
         (select coalesce(max(sort), -1) + 1 from rn_account_employees where account_id = store), 'signature'
  from accounts where id = store;
  return '';
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  return typed || ' was not added to this account''s parts people: ' || sqlerrm;
end $$;
