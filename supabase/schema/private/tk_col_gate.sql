-- People without the right to decide what a token is worth can still build the incentive grid: a new token column gets the value that holds now, and
-- they can't change it.
create or replace function private.tk_col_gate() returns trigger language plpgsql as $$
begin
  if private.may('approve_spiff_change') then return new; end if;
  if tg_op = 'INSERT' and new.kind = 'token' then
    perform private.lock_tokens(new.account_id);
    new.rate := (select unit_value from rn_spiff_rates r
                 where r.distributor_id = new.distributor_id and r.kind = 'token' and r.colour = new.colour
                   and (r.account_id = new.account_id or r.account_id is null)
                 order by r.account_id nulls last limit 1);
  end if;
  perform private.check(case when tg_op = 'INSERT' then new.kind <> 'token' or new.rate is not null
                             when 'token' not in (old.kind, new.kind) then true
                             else (new.account_id, new.rate, new.kind, new.colour)
                               is not distinct from (old.account_id, old.rate, old.kind, old.colour) end,
                        'What a token is worth changes only with the distributor''s approval.');
  return new;
end $$;
