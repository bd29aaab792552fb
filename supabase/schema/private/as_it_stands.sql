-- Answers a request as it would be made now: with the present values as its old ones. If a request for other incentives has the same old and new
-- figure for one of them, it doesn't change that incentive, so the new figure becomes the present one, too.
create or replace function private.as_it_stands(asked rn_spiff_changes) returns rn_spiff_changes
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
create or replace function private.as_it_stands(asked rn_token_changes) returns rn_token_changes
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  asked.old_value := private.token_value(asked.distributor_id, asked.account_id, asked.colour);
  return asked;
end $$;
create or replace function private.as_it_stands(asked rn_term_changes) returns rn_term_changes
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  asked.old_terms := (select terms from rn_account_settings where account_id = asked.account_id);
  return asked;
end $$;
