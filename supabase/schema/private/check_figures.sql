-- A figure that a store may set, or none. Looked at before it is written: the engine's own refusal shows the whole row.
create or replace function private.check_figures(variadic figures numeric[]) returns void language plpgsql as $$
begin
  perform private.check(not exists (select from unnest(figures) figure where figure < 0 or figure >= 'Infinity'),
    'A figure here is 0 or more.');
end $$;
