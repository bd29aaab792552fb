-- Saves how many customer-pay repair orders the store had in a range of days; null deletes the count. An earlier count that reaches beyond the range
-- keeps its share for the days outside. Answers how many earlier counts were deleted (`removed`), and those that were shortened, as they were
-- (`trimmed`).
create or replace function rn_shop_cpro_set(p_from date, p_to date, p_count integer) returns jsonb language plpgsql as $$
declare
  store uuid := private.saving_store();
  was rn_shop_cpro;
  removed integer := 0;
  trimmed jsonb := '[]';
begin
  -- Two people of one store may save at once: the second waits here, and then sees what the first has written.
  perform pg_advisory_xact_lock(hashtextextended(store::text, 0));
  for was in
    select * from rn_shop_cpro where account_id = store and from_date <= p_to and to_date >= p_from order by from_date
  loop
    delete from rn_shop_cpro where id = was.id;
    if was.from_date >= p_from and was.to_date <= p_to then
      removed := removed + 1;
      continue;
    end if;
    trimmed := trimmed || jsonb_build_object('from_date', was.from_date, 'to_date', was.to_date, 'ro_count', was.ro_count);
    insert into rn_shop_cpro (distributor_id, account_id, from_date, to_date, ro_count)
    select was.distributor_id, store, first, last, round(was.ro_count::numeric * (last - first + 1) / (was.to_date - was.from_date + 1))
    from (values (was.from_date, p_from - 1), (p_to + 1, was.to_date)) piece (first, last)
    where first <= last;
  end loop;
  if p_count is not null then
    insert into rn_shop_cpro (distributor_id, account_id, from_date, to_date, ro_count)
    values (private.my_distributor(), store, p_from, p_to, p_count);
  end if;
  return jsonb_build_object('removed', removed, 'trimmed', trimmed);
end $$;
