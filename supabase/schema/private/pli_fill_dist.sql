-- Trigger for the prices on price lists: fills in their distributor, and refuses a list or a product of another one.
create or replace function private.pli_fill_dist() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  lists uuid := (select distributor_id from rn_price_lists where id = new.price_list_id);
  products uuid := (select distributor_id from rn_products where id = new.product_id);
begin
  new.distributor_id := coalesce(new.distributor_id, lists);
  -- If there is no such price list or product, this lets the row pass: the foreign key refuses it.
  perform private.check((new.distributor_id <> lists or new.distributor_id <> products) is not true,
    'That price list or product belongs to another distributor.');
  return new;
end $$;
