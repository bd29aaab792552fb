-- Approves the request for a new store, and makes the store. If two people decide at once, the second one waits, and is told that the request has
-- been decided. Sent again by the same person, it answers the same.
-- `p_seen`: the request's `updated_at` when it was read; if the request has changed since, the approval is refused. `p_settings`, `p_contacts`: what
-- the new store takes over from the request.
create or replace function rn_account_approve(p_id uuid, p_seen timestamptz, p_account_no text, p_settings jsonb, p_contacts jsonb) returns jsonb
language plpgsql as $$
declare
  asked rn_account_requests;
  taken accounts;
begin
  perform private.hold();
  select * into asked from rn_account_requests where id = p_id for update;
  perform private.check(found, 'This request was withdrawn meanwhile, or your login may no longer decide about it.');
  if asked.status <> 'approved' or asked.approved_by <> auth.uid() then
    perform private.check(asked.status = 'requested', 'This request has already been decided.');
    select * into taken from accounts
    where distributor_id = asked.distributor_id and norm_account_name(name) = norm_account_name(asked.name) or id = p_id;
    if found then
      raise exception '"%" already exists on % territory. Decline this request, or rename that account first.',
        taken.name, case when taken.territory_id = asked.territory_id then 'this' else 'another' end;
    end if;
    insert into accounts (id, distributor_id, territory_id, name) values (p_id, asked.distributor_id, asked.territory_id, btrim(asked.name));
    -- The price list or the type may have been deleted since the request was made.
    if not exists (select from rn_price_lists where id::text = p_settings ->> 'price_list_id') then p_settings := p_settings - 'price_list_id'; end if;
    if not exists (select from rn_account_types where id::text = p_settings ->> 'account_type_id') then
      p_settings := p_settings - 'account_type_id';
    end if;
    if p_settings is not null then
      perform rn_rows_save('rn_account_settings', jsonb_build_array(jsonb_build_object('key', jsonb_build_object('account_id', p_id),
        'changes', p_settings, 'rest', jsonb_build_object('distributor_id', asked.distributor_id))));
    end if;
    perform private.write_rows('rn_account_contacts', (
      select jsonb_agg(contact || jsonb_build_object('distributor_id', asked.distributor_id, 'account_id', p_id))
      from jsonb_array_elements(p_contacts) contact));
    -- A trigger compares this `updated_at` with the one on file, and refuses if the request has changed since it was read (`private.request_guard`).
    update rn_account_requests set approved_at = now(), updated_at = p_seen, account_id = p_id, account_no = p_account_no
    where id = p_id returning * into asked;
    perform private.check(found, 'Your login may not decide about this request.');
  end if;
  return jsonb_build_object('account_no', asked.account_no);
end $$;
