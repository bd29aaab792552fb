-- Guards what pages write to a request. A page decides by writing a time, for instance into `approved_at`. Whoever may not decide is refused, and all
-- columns that don't belong to the decision stay as they are. The arguments are explained at `private.request_table`.
create or replace function private.request_guard() returns trigger language plpgsql as $$
declare
  capability text := tg_argv[0];
  correctable text[] := tg_argv[1];
  brought text[] := tg_argv[2];
  final text := tg_argv[3];
  seen text[] := tg_argv[4];
  sent jsonb := to_jsonb(new);
  stored jsonb := to_jsonb(old);
  act text;
  written text[];
begin
  if not private.from_page() then return new; end if;

  if tg_op = 'INSERT' then
    -- A page can't make a request that is decided already.
    written := brought || '{approved_at,approved_by,declined_at,declined_by,decline_reason,revoked_at,revoked_by,revoke_reason,
      fulfilled_at,fulfilled_by,stock_order_id,loaded_at,van_id,invoiced_at,invoice_id,refused_at,kept}';
    return jsonb_populate_record(new, (select jsonb_object_agg(name, null::text) from unnest(written) name));
  end if;

  select name into act from unnest('{revoked,declined,fulfilled,approved}'::text[]) with ordinality a (name, place)
  where sent ->> (name || '_at') is not null and sent -> (name || '_at') <> stored -> (name || '_at')
  order by place limit 1;

  if act is null then
    -- The database itself writes which document bills a special order. An update that tries to do so is no error, but changes nothing.
    if (sent -> 'invoice_id', sent -> 'invoiced_at') is distinct from (stored -> 'invoice_id', stored -> 'invoiced_at') then return old; end if;
    -- The request was decided meanwhile, or its kind can't be corrected. Then no row comes back, and the page says so.
    if old.status <> 'requested' or correctable = '{}' then return null; end if;
    written := correctable || seen;
  elsif act = 'revoked' then
    perform private.check(private.is_admin(), 'Only a distributor admin takes an approval back.');
    perform private.check(old.status = 'approved', 'There is no approval to take back.');
    perform private.check(final = '', final);
    written := '{revoked_at,revoke_reason}';
  else
    perform private.check(private.may(capability), 'Your role may not decide this kind of request.');
    if act = 'fulfilled' then
      perform private.check(old.status = 'approved', 'Only an approved special order can be marked filled.');
      written := '{fulfilled_at}';
    else
      perform private.check(old.status = 'requested', 'This request has already been decided.');
      if act = 'approved' then
        perform private.check(old.requested_by <> auth.uid(), 'You raised this one, so somebody else has to approve it.');
        written := brought || seen || '{approved_at}';
      else
        written := '{declined_at,decline_reason}';
      end if;
    end if;
  end if;
  -- A decision brings the `updated_at` of the request as the person has read it, because somebody may have corrected it since.
  perform private.check(act is null or new.updated_at = old.updated_at,
    'This request has been changed since you read it. Look at it again, then decide.');
  return jsonb_populate_record(old, (select jsonb_object_agg(name, sent -> name) from unnest(written) name));
end $$;
