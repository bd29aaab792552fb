-- Trigger for tables whose rows more people can read than change. Only people who work in a row's territory may change the row, and nobody may give
-- it to another territory. The trigger's argument is the sentence that others read.
create or replace function private.keep_territory() returns trigger language plpgsql as $$
begin
  perform private.check(old.territory_id = any (private.worked_territories()) and new.territory_id = old.territory_id, tg_argv[0]);
  return new;
end $$;
