-- Sets what tokens of the color `token` are worth at one store. If `worth` is null or the distributor's own value, the store follows the distributor.
create or replace function private.put_token_value(store accounts, token text, worth numeric) returns void language plpgsql as $$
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
