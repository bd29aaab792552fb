-- A van's seal: it says that the login `holder` had the van of this `territory` on this `day`. Only the database can make one. Paper that is made
-- without signal brings it along, and its goods come off that van, whoever sends the paper.
-- `holder` is null for seals of version 1.0.0.
create or replace function private.van_seal(territory uuid, day text, holder text) returns text language sql stable as $$
  select concat_ws(' ', territory, day, holder, private.sealed(concat_ws(' ', 'van', territory, day, holder))) $$;
