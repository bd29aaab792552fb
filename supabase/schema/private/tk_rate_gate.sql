create or replace function private.tk_rate_gate() returns trigger language plpgsql as $$
begin
  -- Admins may delete values even without this right, because they delete stores with all that belongs to them.
  perform private.check(private.may('approve_spiff_change') or tg_op = 'DELETE' and private.is_admin(),
                        'What a token is worth changes only with the distributor''s approval.');
  return coalesce(new, old);
end $$;
