-- Saves what a count sheet has changed on its store's shelf. The sheet may have been opened long ago, so only these changes are written.
--   levels   lines of the shelf, each with its stock level `par`. They also have `active` if the sheet takes the part off the shelf or back onto it.
--            Without it, a part that has left the shelf since stays off
--   joining  parts that the sheet adds to the shelf. If somebody else has added one meanwhile, it keeps its label and its place there, and its stock
--            level unless the sheet names one
-- Answers `shelf`: the lines of the added parts. If something is refused, nothing is written here, but the call with which it came is saved all the
-- same. Then this answers `unshelved`: `of` is the parameter that was refused, and `why` the reason.
-- A part that was taken off the shelf comes back as the line that it had, even if that line spells the part number otherwise.
create or replace function private.save_shelf(levels jsonb, joining jsonb) returns jsonb language plpgsql as $$
declare
  step text := 'levels';
  written int;
begin
  -- Two calls at a store may change the same lines in different orders. Without this lock, each could wait for the other.
  perform pg_advisory_xact_lock(hashtextextended('shelf ' || private.this_store(), 0)) where levels <> '[]' or joining <> '[]';
  update rn_account_products p set par = l.par, active = coalesce(l.active, p.active), updated_at = l.updated_at
  from jsonb_populate_recordset(null::rn_account_products, levels) l where l.id = p.id;
  get diagnostics written = row_count;
  perform private.check(written = (select count(*) from rn_account_products where id in (select (l ->> 'id')::uuid from jsonb_array_elements(levels) l)),
    'this login may not change this');
  step := 'joining';
  joining := (
    -- Parts are worked out once for each line, and not for each pair of lines: on a long shelf, that would take longer than a request may.
    with line as materialized (
      select j || jsonb_build_object('account_id', store) as line, store,
             private.part_of((j ->> 'product_id')::uuid, j ->> 'part_no', private.my_distributor()) as part
      from jsonb_array_elements(joining) j cross join lateral (select private.standing_store((j ->> 'account_id')::uuid) as store) s
    ), shelf as materialized (
      select *, private.part_of(product_id, part_no, distributor_id) as part from rn_account_products where account_id in (select store from line)
    )
    -- If a call brings a part in two spellings, both may have become the line that the shelf has.
    select jsonb_agg(joined.line) from (
      select distinct on (line ->> 'part_no') line
      from (
        select l.line || coalesce((
          select jsonb_build_object('part_no', part_no, 'par', coalesce((l.line ->> 'par')::numeric, par), 'service_label', service_label, 'sort', sort,
            'source', source)
          from shelf where account_id = l.store and (part_no = l.line ->> 'part_no' or part = l.part)
          order by active desc, part_no = l.line ->> 'part_no' desc limit 1), '{}') as line
        from line l) l) joined);
  perform private.write_rows('rn_account_products', joining, 'account_id, part_no');
  return jsonb_build_object('shelf', (
    select coalesce(jsonb_agg(jsonb_build_object('id', p.id, 'part_no', p.part_no)), '[]')
    from jsonb_populate_recordset(null::rn_account_products, joining) j join rn_account_products p using (account_id, part_no)));
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  return jsonb_build_object('unshelved', jsonb_build_object('of', step, 'why', sqlerrm));
end $$;
