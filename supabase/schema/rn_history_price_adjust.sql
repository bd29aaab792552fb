create table rn_history_price_adjust (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_code text,
  dealer_name text not null,
  product_code text,
  year integer not null,
  service_price numeric not null check (service_price > 0),
  cost numeric,
  parts numeric,
  labor_hours numeric,
  labor_rate numeric,
  markup numeric,
  note text,
  adjusted_by uuid not null,
  adjusted_at timestamptz not null,
  unique nulls not distinct (distributor_id, territory_code, dealer_name, product_code, year)
);
call private.guard_figures('rn_history_price_adjust');

-- Nobody reads or writes the corrected prices of a dealer whose sales they can't read. Only reps, sales managers and admins write them.
alter table rn_history_price_adjust enable row level security;

create policy reads on rn_history_price_adjust for select
  using ((coalesce(territory_code, ''), dealer_name) in (select * from private.dealers_read())
         and distributor_id = (select private.my_distributor()));
create policy workers_write on rn_history_price_adjust
  using ((select private.works()) and (coalesce(territory_code, ''), dealer_name) in (select * from private.dealers_read())
         and distributor_id = (select private.my_distributor()))
  with check (private.check((select private.works()) and (coalesce(territory_code, ''), dealer_name) in (select * from private.dealers_read())
                            and distributor_id = (select private.my_distributor()), 'Your login may not correct the prices of this dealer.'));
create policy prices on rn_history_price_adjust as restrictive for select using ((select private.sees_prices()));

create or replace trigger rn_history_price_adjust_05_id before update of id on rn_history_price_adjust for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_history_price_adjust_10_login after insert or update on rn_history_price_adjust
  for each row execute function private.own_login('adjusted_by');
