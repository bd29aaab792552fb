-- Adds row rules to a table (`rows_of`), by which only admins write its rows. `refusal`: what others are told when they try to add a row.
create or replace procedure private.admins_write(rows_of regclass, refusal text) language plpgsql as $$
begin
  execute format('create policy adds on %s for insert with check (private.check(distributor_id = (select private.administered()), %L))', rows_of, refusal);
  execute format('create policy changes on %s for update using (distributor_id = (select private.administered()))', rows_of);
  execute format('create policy removes on %s for delete using (distributor_id = (select private.administered()))', rows_of);
end $$;
