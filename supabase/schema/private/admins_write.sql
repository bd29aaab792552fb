-- Row rules that many tables share. What the whole distributor lives by is written by its admin roles:
create or replace procedure private.admins_write(rows_of regclass, refusal text) language plpgsql as $$
begin
  execute format('create policy adds on %s for insert with check (private.check(distributor_id = (select private.administered()), %L))', rows_of, refusal);
  execute format('create policy changes on %s for update using (distributor_id = (select private.administered()))', rows_of);
  execute format('create policy removes on %s for delete using (distributor_id = (select private.administered()))', rows_of);
end $$;
