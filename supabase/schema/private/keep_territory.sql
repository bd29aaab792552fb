-- Trigger for rows of a territory that more people read than may change them: they are judged as they stand, too, and stay with their
-- territory. Its argument says whose they are.
create or replace function private.keep_territory() returns trigger language plpgsql as $$
begin
  perform private.check(old.territory_id = any (private.worked_territories()) and new.territory_id = old.territory_id, tg_argv[0]);
  return new;
end $$;
