create or replace function private.special_order_asker() returns trigger language plpgsql as $$
begin
  if private.from_page() and old.status = 'requested' then
    perform private.check(private.is_admin() or auth.uid() in (old.requested_by, old.raised_by),
      'Only the person who asked or a distributor admin can change this request.');
  end if;
  return new;
end $$;
