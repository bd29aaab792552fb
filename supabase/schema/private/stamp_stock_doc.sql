-- Writes down who has signed a stock document, and when, by the database's clock. Documents that are written without a login, such as the
-- demonstration's, keep the signatures that they bring.
-- A load is on the van as soon as it's verified, unless the distributor wants the rep to receive it.
create or replace function private.stamp_stock_doc() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.doc_date := coalesce(new.doc_date, private.today(new.distributor_id));
  if auth.uid() is not null then
    new.sent_by := case when new.sent_at is not distinct from old.sent_at then old.sent_by else auth.uid() end;
    new.received_by := case when new.received_at is not distinct from old.received_at then old.received_by else auth.uid() end;
    -- These times are compared with those of counts, and a device's clock may be hours behind.
    if new.sent_at is distinct from old.sent_at then new.sent_at := clock_timestamp(); end if;
    if new.received_at is distinct from old.received_at then new.received_at := clock_timestamp(); end if;
    new.pulled_at := case when new.pulled_by is not distinct from old.pulled_by then old.pulled_at else now() end;
    new.verified_at := case
      when new.verified_by is not distinct from old.verified_by then old.verified_at when new.verified_by is not null then now() end;
    if new.discard_requested_by is not distinct from old.discard_requested_by then
      new.discard_requested_at := old.discard_requested_at;
      new.discard_requested_by_name := old.discard_requested_by_name;
    else
      new.discard_requested_at := case when new.discard_requested_by is not null then now() end;
      new.discard_requested_by_name := rn_person_name(new.discard_requested_by);
    end if;
  end if;
  if tg_op = 'UPDATE' and new.kind = 'load' and new.status = 'draft' and old.verified_by is null and new.verified_by is not null
    and (select load_posts_on_verify from rn_distributor_settings where distributor_id = new.distributor_id) is not false then
    new.status := 'posted';
    new.posted_at := now();
  end if;
  -- The time of the last load tells which sales came after it. If a device's clock runs ahead, a time in the future would hide all of them.
  new.posted_at := case when new.status = 'posted' then least(new.posted_at, now()) end;
  -- `seen` was only sent to be compared (`private.guard_stock_doc`), and isn't stored.
  new.seen := null;
  return new;
end $$;
