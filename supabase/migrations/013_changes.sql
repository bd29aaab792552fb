-- Requests that change what is on file once they are approved: incentives, token values, terms, stores and their logins. Then one list of all kinds.
-- A request also has the values that it would replace. An approval sends them as the approver has read them, and is refused if they have changed.
-- When an approval is taken back, only the values that nobody has set since are restored. `kept` names the others.

-- Refuses an approval if a value that it replaces has changed since the approver has read it. `since` names these values (`private.set_since`), and
-- is null if there are none.
create function private.refuse_unseen(since text) returns void language plpgsql as $$
begin
  perform private.check(since is null, 'What this would change has been set since you read it. Look at it again, then decide.');
end $$;

-- Incentive changes: the three figures of a shelf line, while the distributor holds them for approval

create table rn_spiff_changes (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid,
  account_id uuid not null references accounts on delete cascade,
  account_name text,
  account_product_id uuid references rn_account_products on delete set null,
  part_no text not null,
  old_advisor numeric,
  old_tech numeric,
  old_alt numeric,
  new_advisor numeric,
  new_tech numeric,
  new_alt numeric,
  note text,
  -- If the approval was taken back: values that somebody had changed again since the approval, in words. They stay as they are.
  kept text
);
create index on rn_spiff_changes (account_id, status);
create index on rn_spiff_changes (account_product_id);
create unique index rn_spiff_changes_one_open on rn_spiff_changes (account_product_id) where status = 'requested';

call private.request_table('rn_spiff_changes', 'store', 'approve_spiff_change', correctable => '{new_advisor,new_tech,new_alt}',
  seen => '{old_advisor,old_tech,old_alt}', colleagues => true);

-- The part number that a request shows for a line of the shelf. It's the line's own number, unless that doesn't lead to the line's product. Then it's
-- the product's number, so that the approver knows which goods the request is for.
create function private.stands_for(line rn_account_products) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce((
    select part_no from rn_products
    where id = line.product_id and private.part_of(null, line.part_no, line.distributor_id) <> id::text), line.part_no) $$;
-- Answers a request as it would be made now: with the present values as its old ones. If a request for other incentives has the same old and new
-- figure for one of them, it doesn't change that incentive, so the new figure becomes the present one, too.
create function private.as_it_stands(asked rn_spiff_changes) returns rn_spiff_changes
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  line constant rn_account_products := (select l from rn_account_products l where id = asked.account_product_id);
begin
  if asked.new_advisor is not distinct from asked.old_advisor then asked.new_advisor := line.advisor_incentive; end if;
  if asked.new_tech is not distinct from asked.old_tech then asked.new_tech := line.tech_incentive; end if;
  if asked.new_alt is not distinct from asked.old_alt then asked.new_alt := line.alt_incentive; end if;
  asked.old_advisor := line.advisor_incentive; asked.old_tech := line.tech_incentive; asked.old_alt := line.alt_incentive;
  return asked;
end $$;
-- Which of the values that a request would replace have changed since somebody has read them, with what they were then: "advisor $2.00". Null if none
-- has. `read`: the request with the values as they were read; `stands`: with the present ones.
create function private.set_since(read rn_spiff_changes, stands rn_spiff_changes) returns text language plpgsql stable as $$
begin
  return private.joined(' · ',
    private.figure_kept('advisor', stands.new_advisor, stands.old_advisor, read.old_advisor),
    private.figure_kept('tech', stands.new_tech, stands.old_tech, read.old_tech),
    private.figure_kept('alt', stands.new_alt, stands.old_alt, read.old_alt));
end $$;

-- Trigger for requests for other incentives that are made or corrected: writes the present incentives into them as the old ones.
create function private.spiff_change_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  select private.stands_for(l) into new.part_no from rn_account_products l where id = new.account_product_id and account_id = new.account_id;
  perform private.check(found, 'That part is not on this store''s shelf.');
  return private.as_it_stands(new);
end $$;

-- Trigger that gives a shelf line the requested incentives once they are approved. If the approval is taken back, the line gets the old ones again,
-- except for those that somebody has changed since: these stay, and `kept` names them.
create function private.spiff_change_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  line rn_account_products;
  stands rn_spiff_changes;
begin
  select * into line from rn_account_products where id = new.account_product_id for update;
  if new.status = 'approved' then
    stands := private.as_it_stands(old);
    perform private.refuse_unseen(private.set_since(new, stands));
    new.old_advisor := stands.old_advisor; new.old_tech := stands.old_tech; new.old_alt := stands.old_alt;
    new.new_advisor := stands.new_advisor; new.new_tech := stands.new_tech; new.new_alt := stands.new_alt;
    line.advisor_incentive := new.new_advisor; line.tech_incentive := new.new_tech; line.alt_incentive := new.new_alt;
  else
    new.kept := private.joined(' · ',
      private.figure_kept('advisor', new.old_advisor, new.new_advisor, line.advisor_incentive),
      private.figure_kept('tech', new.old_tech, new.new_tech, line.tech_incentive),
      private.figure_kept('alt', new.old_alt, new.new_alt, line.alt_incentive));
    if line.advisor_incentive is not distinct from new.new_advisor then line.advisor_incentive := new.old_advisor; end if;
    if line.tech_incentive is not distinct from new.new_tech then line.tech_incentive := new.old_tech; end if;
    if line.alt_incentive is not distinct from new.new_alt then line.alt_incentive := new.old_alt; end if;
  end if;
  update rn_account_products
  set advisor_incentive = line.advisor_incentive, tech_incentive = line.tech_incentive, alt_incentive = line.alt_incentive
  where id = line.id;
  return new;
end $$;
create trigger rn_spiff_changes_15_stamp before insert on rn_spiff_changes
  for each row execute function private.spiff_change_stamp();
create trigger rn_spiff_changes_15_corrected before update on rn_spiff_changes for each row
  when (new.approved_at is null and (new.new_advisor, new.new_tech, new.new_alt) is distinct from (old.new_advisor, old.new_tech, old.new_alt))
  execute function private.spiff_change_stamp();
create trigger rn_spiff_changes_30_shelf before update on rn_spiff_changes
  for each row when (new.status <> old.status and new.status in ('approved', 'revoked')) execute function private.spiff_change_effect();

-- When a line is taken off a shelf, an open request for other incentives on it is deleted, too. A decided one stays as a record.
create function private.drop_open_spiff_changes() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from rn_spiff_changes where account_product_id = old.id and status = 'requested';
  return old;
end $$;
create trigger rn_account_products_30_requests before delete on rn_account_products
  for each row execute function private.drop_open_spiff_changes();
create function private.rename_open_spiff_changes() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_spiff_changes set part_no = private.stands_for(new)
  where account_product_id = new.id and status = 'requested' and part_no <> private.stands_for(new);
  return null;
end $$;
create trigger rn_account_products_32_requests after update of part_no, product_id on rn_account_products for each row
  when ((new.part_no, new.product_id) is distinct from (old.part_no, old.product_id)) execute function private.rename_open_spiff_changes();

-- Token changes: what a cash token is worth at one store

create table rn_token_changes (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid,
  account_id uuid not null references accounts on delete cascade,
  account_name text,
  colour text not null check (colour in ('black', 'platinum', 'orange', 'green', 'red', 'blue')),
  old_value numeric,
  new_value numeric not null check (new_value >= 0),
  note text,
  -- If the approval was taken back: values that somebody had changed again since the approval, in words. They stay as they are.
  kept text
);
create index on rn_token_changes (account_id, status);
create unique index rn_token_changes_one_open on rn_token_changes (account_id, colour) where status = 'requested';

call private.request_table('rn_token_changes', 'store', 'approve_spiff_change', correctable => '{new_value}', seen => '{old_value}', colleagues => true);

-- What a store pays for a token: its own value wins over the distributor's.
create function private.token_value(distributor uuid, store uuid, token text) returns numeric language plpgsql stable as $$
begin
  return (
    select unit_value from rn_spiff_rates
    where distributor_id = distributor and (account_id = store or account_id is null) and kind = 'token' and colour = token
    order by account_id limit 1);
end $$;
create function private.as_it_stands(asked rn_token_changes) returns rn_token_changes
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  asked.old_value := private.token_value(asked.distributor_id, asked.account_id, asked.colour);
  return asked;
end $$;
create function private.set_since(read rn_token_changes, stands rn_token_changes) returns text language plpgsql stable as $$
begin
  return btrim(private.figure_kept('', stands.new_value, stands.old_value, read.old_value));
end $$;

-- Trigger for requests for another token value that are made or corrected: writes the present value into them as the old one.
create function private.token_change_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.as_it_stands(new);
end $$;
-- Lets only one transaction at a time set what tokens are worth at a store. If two people do so at once, the second value replaces the first one
-- everywhere: among the rates, and in the columns of the incentive grid.
create function private.lock_tokens(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('tokens ' || store, 0)) $$;
-- Sets what tokens of the color `token` are worth at one store. If `worth` is null or the distributor's own value, the store follows the distributor.
create function private.put_token_value(store accounts, token text, worth numeric) returns void language plpgsql as $$
declare
  -- A technician hands back a mixed handful: the two colours of a pair are worth the same.
  colours text[] := case
    when token in ('black', 'platinum') then '{black,platinum}'
    when token in ('orange', 'green') then '{orange,green}'
    else array[token] end;
  common numeric := (select unit_value from rn_spiff_rates
    where distributor_id = store.distributor_id and account_id is null and kind = 'token' and colour = token);
begin
  perform private.lock_tokens(store.id);
  if worth is null or worth = common then
    delete from rn_spiff_rates where account_id = store.id and kind = 'token' and colour = any (colours);
  else
    insert into rn_spiff_rates (distributor_id, account_id, kind, colour, unit_value, payout_type, method, funded_by, note)
    select store.distributor_id, store.id, 'token', c.colour, worth,
           coalesce(r.payout_type, 'Spiff'), coalesce(r.method, 'cash'), coalesce(r.funded_by, 'account'),
           'set on the account by ' || coalesce((select name from profiles where id = auth.uid()), 'the distributor')
    from unnest(colours) c (colour)
    left join rn_spiff_rates r on r.distributor_id = store.distributor_id and r.account_id is null and r.kind = 'token' and r.colour = c.colour
    where c.colour = token or r.id is not null
    on conflict (distributor_id, account_id, kind, colour) do update set unit_value = excluded.unit_value, updated_at = now();
  end if;
  update rn_account_spiff_columns set rate = coalesce(worth, common, rate)
  where account_id = store.id and kind = 'token' and colour = any (colours);
end $$;

-- Trigger that sets the requested value of a token once it is approved. If the approval is taken back, the old value counts again. If somebody has
-- set yet another one since, that stays, and `kept` names it.
create function private.token_change_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stands numeric;
begin
  perform private.lock_tokens(new.account_id);
  stands := private.token_value(new.distributor_id, new.account_id, new.colour);
  if new.status = 'approved' then
    perform private.refuse_unseen(private.set_since(new, private.as_it_stands(old)));
    new.old_value := stands;
  elsif stands is distinct from new.new_value then
    new.kept := private.money(stands) || ' a token';
    return new;
  end if;
  perform private.put_token_value(a, new.colour, case new.status when 'approved' then new.new_value else new.old_value end)
  from accounts a where a.id = new.account_id;
  return new;
end $$;
create trigger rn_token_changes_15_stamp before insert on rn_token_changes
  for each row execute function private.token_change_stamp();
create trigger rn_token_changes_15_corrected before update on rn_token_changes
  for each row when (new.approved_at is null and new.new_value <> old.new_value) execute function private.token_change_stamp();
create trigger rn_token_changes_30_rates before update on rn_token_changes
  for each row when (new.status <> old.status and new.status in ('approved', 'revoked')) execute function private.token_change_effect();

-- Sets what a token is worth at a store, without a request, for a login that may approve such values. If a request for the token waits, it's approved
-- if somebody else has asked for this very value, and declined otherwise. Answers `approved` or `set`, or `followed` if it's the distributor's own
-- value, which the store then follows. `p_seen`: the value in force and the requested one, as the person has seen them. If a colleague has put yet
-- another value there since, nothing is written, and the answer is `changed`.
create function rn_token_set(p_account uuid, p_colour text, p_value numeric, p_seen numeric[] default null) returns text language plpgsql as $$
declare
  ask rn_token_changes;
begin
  perform private.check(private.may('approve_spiff_change'), 'What a token is worth changes only with the distributor''s approval.');
  perform private.check(p_account in (select * from private.worked_accounts()), 'That store is outside your reach.');
  select * into ask from rn_token_changes where account_id = p_account and colour = p_colour and status = 'requested' for update;
  perform private.lock_tokens(p_account);
  if p_seen is not null and (ask.new_value <> p_value and ask.new_value is distinct from p_seen[2] or exists (
    select from rn_account_spiff_columns
    where account_id = p_account and kind = 'token' and colour = p_colour and rate not in (p_value, p_seen[1]))) then
    return 'changed';
  end if;
  if ask.new_value = p_value and ask.requested_by <> auth.uid() then
    -- With the approval, a trigger sets the value (`private.token_change_effect`).
    update rn_token_changes
    set approved_at = now(), old_value = private.token_value(distributor_id, account_id, colour) where id = ask.id;
    return 'approved';
  end if;
  perform private.put_token_value(a, p_colour, p_value) from accounts a where a.id = p_account;
  update rn_token_changes set declined_at = now(), decline_reason = 'Set to ' || private.money(p_value) || ' directly by the distributor'
  where id = ask.id;
  return case when exists (select from rn_spiff_rates where account_id = p_account and kind = 'token' and colour = p_colour) then 'set' else 'followed' end;
end $$;

-- Terms changes: a store's payment terms

create table rn_term_changes (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid,
  account_id uuid not null references accounts on delete cascade,
  account_name text,
  old_terms text,
  new_terms text not null,
  note text,
  -- If the approval was taken back: values that somebody had changed again since the approval, in words. They stay as they are.
  kept text
);
create index on rn_term_changes (account_id, status);
create unique index rn_term_changes_one_open on rn_term_changes (account_id) where status = 'requested';

call private.request_table('rn_term_changes', 'store', 'approve_term_change', correctable => '{new_terms}', seen => '{old_terms}', colleagues => true);

create function private.as_it_stands(asked rn_term_changes) returns rn_term_changes
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  asked.old_terms := (select terms from rn_account_settings where account_id = asked.account_id);
  return asked;
end $$;
create function private.set_since(read rn_term_changes, stands rn_term_changes) returns text language plpgsql stable as $$
begin
  return case when coalesce(stands.old_terms, '') not in (coalesce(read.old_terms, ''), stands.new_terms)
    then coalesce(private.joined('', read.old_terms), '(none)') end;
end $$;

-- Trigger for requests for other terms of payment that are made or corrected: writes the present terms into them as the old ones.
create function private.term_change_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.as_it_stands(new);
end $$;

-- Trigger that gives a store the requested terms of payment once they are approved. If the approval is taken back, the store gets the old ones again.
-- If somebody has set yet others since, those stay, and `kept` names them.
create function private.term_change_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stands text;
begin
  select terms into stands from rn_account_settings where account_id = new.account_id for update;
  if new.status = 'approved' then
    perform private.refuse_unseen(private.set_since(new, private.as_it_stands(old)));
    new.old_terms := stands;
  elsif stands is distinct from new.new_terms then
    new.kept := coalesce(private.joined('', stands), 'no terms');
    return new;
  end if;
  insert into rn_account_settings (account_id, distributor_id, terms)
  values (new.account_id, new.distributor_id, case new.status when 'approved' then new.new_terms else new.old_terms end)
  on conflict (account_id) do update set terms = excluded.terms;
  return new;
end $$;
create trigger rn_term_changes_15_stamp before insert on rn_term_changes
  for each row execute function private.term_change_stamp();
create trigger rn_term_changes_15_corrected before update on rn_term_changes
  for each row when (new.approved_at is null and new.new_terms <> old.new_terms) execute function private.term_change_stamp();
create trigger rn_term_changes_30_settings before update on rn_term_changes
  for each row when (new.status <> old.status and new.status in ('approved', 'revoked')) execute function private.term_change_effect();

-- New accounts: stores that a rep asks the distributor to open

-- Requests for new stores. `settings` and `contacts`: what a store takes over once its request is approved.
create table rn_account_requests (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  name text not null check (name ~ '\S'),
  settings jsonb,
  contacts jsonb,
  note text,
  account_id uuid references accounts on delete set null,
  account_no text
);
create index on rn_account_requests (territory_id, status);
create index on rn_account_requests (account_id);

call private.request_table('rn_account_requests', 'territory', 'approve_new_account', brought => '{account_id,account_no}',
  final => 'An approved account is retired from its own page, not taken back here.');
create policy clears on rn_account_requests for delete using (
  distributor_id = (select private.my_distributor()) and status = 'declined' and (select auth.uid()) in (requested_by, raised_by));

create function private.account_request_approval() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(new.account_id = new.id and exists (select from accounts where id = new.id and distributor_id = new.distributor_id),
    'An approval of a new account has to name the account that was created.');
  return new;
end $$;
create trigger rn_account_requests_15_approval before update on rn_account_requests
  for each row when (new.approved_at is distinct from old.approved_at) execute function private.account_request_approval();

-- A new store gets the id of its request. So a request with the id of an existing store is refused. If the request itself is on file already, it is
-- left to the primary key, whose error tells the page that its first try was saved.
create function private.account_request_id() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from accounts where id = new.id) or exists (select from rn_account_requests where id = new.id),
    'An account is on file under this id already.');
  -- The approver isn't shown which price list is requested. So a list that the person who asks may not choose is left out here.
  if not private.may_price_by(new.settings ->> 'price_list_id', new.territory_id) then new.settings := new.settings - 'price_list_id'; end if;
  return new;
end $$;
create trigger rn_account_requests_15_id before insert on rn_account_requests for each row execute function private.account_request_id();

-- Approves the request for a new store, and makes the store, in one act. If two people decide at once, the second one waits, and is told that the
-- request has been decided. `p_seen`: the request's `updated_at`, as the approver has read it. `p_settings` and `p_contacts`: what the approver takes
-- over from the request. If the same approval is sent again, it answers the same.
create function rn_account_approve(p_id uuid, p_seen timestamptz, p_account_no text, p_settings jsonb, p_contacts jsonb) returns jsonb
language plpgsql as $$
declare
  asked rn_account_requests;
  taken accounts;
begin
  select * into asked from rn_account_requests where id = p_id for update;
  perform private.check(found, 'This request was withdrawn meanwhile.');
  if asked.status <> 'approved' or asked.approved_by <> auth.uid() then
    perform private.check(asked.status = 'requested', 'This request has already been decided.');
    select * into taken from accounts
    where distributor_id = asked.distributor_id and norm_account_name(name) = norm_account_name(asked.name) or id = p_id;
    if found then
      raise exception '"%" already exists on % territory. Decline this request, or rename that account first.',
        taken.name, case when taken.territory_id = asked.territory_id then 'this' else 'another' end;
    end if;
    insert into accounts (id, distributor_id, territory_id, name) values (p_id, asked.distributor_id, asked.territory_id, btrim(asked.name));
    -- Either may have been deleted since it was asked for.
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
    update rn_account_requests set approved_at = now(), updated_at = p_seen, account_id = p_id, account_no = p_account_no
    where id = p_id returning * into asked;
  end if;
  return jsonb_build_object('account_no', asked.account_no);
end $$;

-- Store logins

create table rn_login_requests (
  like private.request including all,
  distributor_id uuid not null references distributors,
  territory_id uuid,
  account_id uuid not null references accounts on delete cascade,
  account_name text,
  name text,
  email text not null,
  -- The login is made with the approver's rights. So a request can only name the roles of a store: with any other, the person who requests it could
  -- get a login with rights that they may not give.
  role text not null check (role in ('manager', 'advisor', 'parts')),
  note text,
  login_user_id uuid
);
create index on rn_login_requests (account_id, status);

-- The page finds the name of this index in an error, and then says that a login for this e-mail address waits already.
create unique index rn_login_requests_one_open on rn_login_requests (account_id, email) where status = 'requested';

call private.request_table('rn_login_requests', 'store', 'approve_login_request', brought => '{login_user_id}',
  final => 'A store login is removed under Users, not taken back here.');

-- Gives a new login to its store when the request for it is approved. The login was made just before, and opens nothing until it gets its profile
-- here: somebody else may have declined the request meanwhile. An approval may also name a login that the store has already.
create function private.login_request_approval() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into profiles (id, email, name, role, distributor_id, territory_id, dealer_id)
  select u.id, new.email, new.name, new.role, new.distributor_id, a.territory_id, a.id
  from auth.users u, accounts a
  where u.id = new.login_user_id and lower(u.email) = lower(new.email) and a.id = new.account_id
  on conflict (id) do nothing;
  perform private.check(
    exists (select from profiles where id = new.login_user_id and distributor_id = new.distributor_id and dealer_id = new.account_id),
    'An approval of a store login has to name the login that was created.');
  return new;
end $$;
create trigger rn_login_requests_15_approval before update on rn_login_requests
  for each row when (new.approved_at is distinct from old.approved_at) execute function private.login_request_approval();

-- The queue: what waits, whatever its kind, with one line that says what is asked

create function private.money(amount numeric) returns text language sql immutable parallel safe as $$
  select coalesce(case when amount < 0 then '-' else '' end || '$' || to_char(abs(amount), 'FM999999990.00'), '—') $$;

-- A change of a figure in words, such as "advisor $2.00 → $2.50". Null if the figure stays as it is.
create function private.figure_change(label text, was numeric, becomes numeric) returns text language sql immutable parallel safe as $$
  select case when was is distinct from becomes then label || ' ' || private.money(was) || ' → ' || private.money(becomes) end $$;

-- For a figure that was changed from `was` to `became`, and has been changed again since: its name and the present figure (`stands`), such as
-- "advisor $3.00". Else null.
create function private.figure_kept(label text, was numeric, became numeric, stands numeric) returns text
language sql immutable parallel safe as $$
  select case when was is distinct from became and stands is distinct from became then label || ' ' || private.money(stands) end $$;

-- Joins those of the pieces that are not blank. Null if all are.
create function private.joined(separator text, variadic pieces text[]) returns text language sql immutable parallel safe as $$
  select string_agg(btrim(piece), separator order by place) from unnest(pieces) with ordinality p (piece, place) where piece ~ '\S' $$;

-- All requests that wait for a decision, with what is asked for in words (`summary`). `stands`: the values that the request would replace, as they
-- are now; an approval sends them along. `since`: what these values were when the request was made, in words, if they have changed.
create view rn_open_requests with (security_invoker = true) as
select id, 'special_order' as kind, distributor_id, territory_id, account_name,
       private.joined(' — ', trim_scale(qty) || ' × ' || part_no, description) as summary, needed_by, requested_at, requested_by, updated_at,
       null::jsonb as stands, null::text as since
from rn_special_orders where status = 'requested'
union all
select id, 'turn_down', distributor_id, territory_id, account_name,
       private.joined(' — ', trim_scale(qty) || ' × ' || part_no || ' turned down', reason), null, requested_at, requested_by, updated_at, null, null
from rn_special_order_turndowns where status = 'requested'
union all
select id, 'time_off', distributor_id, territory_id, null,
       private.joined(' · ', private.joined(' – ', to_char(from_date, 'MM/DD/YYYY'), to_char(nullif(to_date, from_date), 'MM/DD/YYYY')), reason),
       null, requested_at, requested_by, updated_at, null, null
from rn_time_off where status = 'requested'
union all
select r.id, 'spiff_change', r.distributor_id, r.territory_id, r.account_name,
       private.joined(' · ', r.part_no, coalesce(private.joined(' · ', private.figure_change('advisor', s.old_advisor, s.new_advisor),
         private.figure_change('tech', s.old_tech, s.new_tech), private.figure_change('alt', s.old_alt, s.new_alt)), 'no change')),
       null, r.requested_at, r.requested_by, r.updated_at,
       jsonb_build_object('old_advisor', s.old_advisor, 'old_tech', s.old_tech, 'old_alt', s.old_alt), private.set_since(r, s)
from rn_spiff_changes r cross join lateral private.as_it_stands(r) s where r.status = 'requested'
union all
select r.id, 'token_change', r.distributor_id, r.territory_id, r.account_name,
       case when r.colour in ('black', 'platinum') then 'black/platinum' when r.colour in ('orange', 'green') then 'orange/green' else r.colour end
       || ' tokens ' || private.money(s.old_value) || ' → ' || private.money(s.new_value), null, r.requested_at, r.requested_by, r.updated_at,
       jsonb_build_object('old_value', s.old_value), private.set_since(r, s)
from rn_token_changes r cross join lateral private.as_it_stands(r) s where r.status = 'requested'
union all
select r.id, 'term_change', r.distributor_id, r.territory_id, r.account_name,
       'terms ' || coalesce(private.joined('', s.old_terms), '(none)') || ' → ' || coalesce(private.joined('', s.new_terms), '(none)'),
       null, r.requested_at, r.requested_by, r.updated_at, jsonb_build_object('old_terms', s.old_terms), private.set_since(r, s)
from rn_term_changes r cross join lateral private.as_it_stands(r) s where r.status = 'requested'
union all
select id, 'new_account', distributor_id, territory_id, name,
       coalesce(private.joined(' · ', private.joined(', ', settings ->> 'address', settings ->> 'city', settings ->> 'state'),
                               'terms ' || private.joined('', settings ->> 'terms')), 'name only'), null, requested_at, requested_by, updated_at, null, null
from rn_account_requests where status = 'requested'
union all
select id, 'login_request', distributor_id, territory_id, account_name,
       case role when 'manager' then 'Account manager' when 'advisor' then 'Advisor' else 'Parts' end || ' login for ' || email,
       null, requested_at, requested_by, updated_at, null, null
from rn_login_requests where status = 'requested';
