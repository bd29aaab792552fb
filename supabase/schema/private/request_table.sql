-- Makes the table `request` a table of requests, with the triggers, row rules and indexes that all of these have.
--   asked_for    'store' or 'territory': what a login has to reach for such a request
--   decided_by   the capability that it takes to decide. Everybody who sees a request may try: `private.request_guard` says why not
--   correctable  the columns that can be corrected while a request waits
--   brought      the columns that an approval fills in
--   final        why an approval can't be taken back; empty if it can
--   seen         the columns with the values that a request replaces, as the person who requests or approves has read them
--   colleagues   whether everybody who works the store may withdraw a request, and not only the person who has made it
--   asker        only for special orders: in whose name one may be requested
--   buyers       only for special orders: who else sees all requests of the distributor
--   removes      the name of the row rule for withdrawing
create or replace procedure private.request_table(request text, asked_for text, decided_by text, correctable text default '{}', brought text default '{}',
  final text default '', seen text default '{}', colleagues boolean default false,
  asker text default 'requested_by = (select auth.uid())', buyers text default 'false', removes text default 'removes')
language plpgsql as $$
declare
  tenant text := 'distributor_id = (select private.my_distributor())';
  own text := '(select auth.uid()) in (requested_by, raised_by)';
  reach text := case asked_for
    when 'store' then '(account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts()))'
    else 'territory_id = any ((select private.worked_territories())::uuid[])' end;
  readers text := format('%s and ((select private.is_admin()) or %s or %s or %s)', tenant, own, reach, buyers);
begin
  execute format('create trigger %I before insert or update on %I for each row execute function private.request_guard(%L, %L, %L, %L, %L)',
    request || '_10_guard', request, decided_by, correctable, brought, final, seen);
  execute format('create trigger %I before insert or update on %I for each row execute function private.request_stamp()',
    request || '_20_stamp', request);

  execute format('alter table %I enable row level security', request);
  execute format('create policy reads on %I for select using (%s)', request, readers);
  execute format('create policy changes on %I for update using (%s)', request, readers);
  execute format('create policy adds on %I for insert with check (private.check(%s and %s, %L) and private.check(%s, %L))', request,
    tenant, reach, format('That %s is outside your reach.', asked_for), asker, 'This can only be recorded under your own login.');
  execute format('create policy %I on %I for delete using (%s and ((select private.is_admin()) or status = %L and (%s)))', removes, request,
    tenant, 'requested', case when colleagues then own || ' or ' || reach else own end);

  execute format('create index on %I (distributor_id, updated_at desc)', request);
  execute format('create index on %I (distributor_id) where status = %L', request, 'requested');
end $$;
