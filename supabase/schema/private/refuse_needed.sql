-- Refuses to delete a store or a territory that somebody still needs (`private.still_needed`). `link`: the column that names it in other tables,
-- `account_id` or `territory_id`. `what`: the word for it in the message. Somebody who works on the database itself, without a login, is not refused.
create or replace function private.refuse_needed(link text, id uuid, what text) returns void language plpgsql as $$
declare
  left_there text := (
    select string_agg(format('%s × %s', n ->> 1, replace(regexp_replace(n ->> 0, '^rn_', ''), '_', ' ')), ', ')
    from jsonb_array_elements(private.still_needed(link, id)) n where auth.uid() is not null);
begin
  perform private.check(left_there is null, format('This %s can''t go: %s exist only there.', what, left_there));
end $$;
