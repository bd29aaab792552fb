-- Trigger for requests for other incentives that are made or corrected: writes the present incentives into them as the old ones.
create or replace function private.spiff_change_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  select private.stands_for(l) into new.part_no from rn_account_products l where id = new.account_product_id and account_id = new.account_id;
  perform private.check(found, 'That part is not on this store''s shelf.');
  return private.as_it_stands(new);
end $$;
