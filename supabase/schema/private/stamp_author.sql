-- Trigger for notices and notes in the calendar. Whoever adds a row is its author, and stays it whatever pages send later.
create or replace function private.stamp_author() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stamps jsonb;
begin
  if tg_op = 'INSERT' then
    select jsonb_build_object('created_by', id, 'created_by_name', coalesce(name, email), 'created_at', now()) into stamps
    from profiles where id = auth.uid();
  else
    stamps := jsonb_build_object('created_by', old.created_by, 'created_by_name', old.created_by_name, 'created_at', to_jsonb(old) -> 'created_at');
  end if;
  return jsonb_populate_record(new, stamps || jsonb_build_object('updated_at', now()));
end $$;
