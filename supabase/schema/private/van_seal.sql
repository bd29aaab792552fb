-- Only the database can make a van's seal. Whoever works the territory is handed one each day, and paper that is made without signal brings it along.
create or replace function private.van_seal(territory uuid, day text, holder text) returns text language sql stable as $$
  select concat_ws(' ', territory, day, holder, private.sealed(concat_ws(' ', 'van', territory, day, holder))) $$;
