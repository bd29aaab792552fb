-- Trigger that gives a shelf line the requested incentives once they are approved. If the approval is taken back, the line gets the old ones again,
-- except for those that somebody has changed since: these stay, and `kept` names them.
create or replace function private.spiff_change_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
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
