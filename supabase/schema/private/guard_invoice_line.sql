-- Guards what pages write to the lines of documents. What can still change there depends on the document (`private.state_of_lines`). Drivers and
-- warehouse people can only enter how much of a line they had, which is at most what was ordered.
create or replace function private.guard_invoice_line() returns trigger language plpgsql as $$
declare
  -- What may change depends on the document that has the line, not on another one that an update names.
  state constant text := private.state_of_lines(coalesce(old.invoice_id, new.invoice_id));
  asked constant numeric := coalesce(old.qty_asked, old.qty);
  -- `remarks`: whether notes or serial numbers have changed; `counts`: whether anything else has; `goods`: whether anything but remarks and
  -- quantities has. To find out, `rest` is the new line with one kind of change after the other taken back.
  rest rn_invoice_lines := new;
  remarks boolean := true;
  goods boolean := true;
  counts boolean := true;
begin
  -- A line that is on file already is left to the primary key: its refusal tells the page that an earlier try was saved.
  if tg_op = 'INSERT' and exists (select from rn_invoice_lines where id = new.id) then return new; end if;
  if tg_op = 'UPDATE' then
    new.invoice_id := old.invoice_id; new.account_id := old.account_id; new.distributor_id := old.distributor_id;
    rest := new;
    rest.net_amount := old.net_amount; rest.incentive_amount := old.incentive_amount; rest.amount := old.amount;
    remarks := (new.note, new.serials) is distinct from (old.note, old.serials);
    rest.note := old.note; rest.serials := old.serials;
    counts := rest is distinct from old;
    rest.qty := old.qty; rest.qty_asked := old.qty_asked; rest.short_note := old.short_note; rest.qty_back := old.qty_back;
    goods := rest is distinct from old;
  end if;

  perform private.check(state is distinct from 'closed' or not (counts or remarks),
    'This document is signed, confirmed or void, so its lines can no longer change.');
  perform private.check(state is distinct from 'issued' or not counts,
    'This document has been issued and its stock has moved. Void it and raise it again to change a line.');
  if counts and state = 'pulled' then
    perform private.check(private.may('pull_orders') and not goods, 'The warehouse has pulled this delivery, so its lines can no longer change.');
  end if;
  if tg_op = 'UPDATE' and not private.works() then
    perform private.check(private.may('pull_orders') and not (goods or remarks), 'Your login may not change this on a delivery.');
  end if;
  if tg_op = 'UPDATE' and counts and (state = 'pulled' or not private.works()) then
    perform private.check(new.qty between 0 and asked and (new.qty_asked is not distinct from old.qty_asked or new.qty_asked = asked),
      'A short pick only goes down.');
  end if;
  return coalesce(new, old);
end $$;
