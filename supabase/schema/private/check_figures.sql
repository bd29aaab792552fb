-- Refuses figures that are negative or infinite. They are checked before they are written, because Postgres's own refusal would show the store the
-- whole row.
create or replace function private.check_figures(variadic figures numeric[]) returns void language plpgsql as $$
begin
  perform private.check(not exists (select from unnest(figures) figure where figure < 0 or figure >= 'Infinity'),
    'A figure here is 0 or more.');
end $$;
