-- Gives a store's login (`p_person`) the stores of the group `p_group`. If there is no such group yet, it is made, with the name `p_name`. Everything
-- is done, or nothing.
-- `p_stores`: all stores that the group is to have then, as the caller has seen them. Those that are in no group yet are put into it. If the group
-- has others by now, this is refused.
create or replace function rn_group_hand(p_person uuid, p_group uuid, p_name text, p_stores uuid[]) returns void language plpgsql as $$
declare
  changed constant text := 'The groups of these stores have changed since you read them. Look at them again.';
  joining integer;
  joined integer;
begin
  perform private.hold();
  perform pg_advisory_xact_lock(hashtextextended('group ' || p_group, 0));
  if not exists (select from account_groups where id = p_group) then
    perform private.check(not exists (select from account_groups where name = btrim(p_name)),
      'Could not create the group: a group of that name exists; pick its stores or another name.');
    insert into account_groups (id, distributor_id, name) values (p_group, private.my_distributor(), btrim(p_name));
  end if;
  perform private.check(not exists (select from accounts where id = any (p_stores) and group_id <> p_group), changed);
  select count(*) into joining from accounts where id = any (p_stores) and group_id is null;
  update accounts set group_id = p_group where id = any (p_stores) and group_id is null;
  get diagnostics joined = row_count;
  perform private.check(joined = joining,
    format('Only %s of %s stores could be put in the group — nothing was written. Ask whoever manages groups.', joined, joining));
  perform private.check((
    select array_agg(store ->> 'id' order by store ->> 'id') from jsonb_array_elements(rn_groups_seen(p_group) #> '{0,stores}') store)
    = array(select distinct id::text from unnest(p_stores) id order by 1), changed);
  insert into role_assignments (person_id, person_name, role, scope_kind, scope_id, distributor_id)
  select id, coalesce(private.joined('', name), email), role, 'group', p_group, distributor_id from profiles where id = p_person;
  perform private.check(found, 'Your login may not give this login further stores.');
end $$;
