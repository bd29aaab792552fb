-- Answers what belongs to a store, for the person who is about to retire or delete it.
--   `counts`  how many rows of the store each table has
--   `open`    how much is still to be finished there
--   `mark`    changes with every write to any of these rows, a signature included
-- The store can't be deleted as long as it has documents that are neither drafts nor void (`committed`), people who can sign in (`logins`), or rows
-- that would be lost with it (`needed`).
create or replace function rn_account_attached(p_id uuid) returns jsonb language plpgsql stable as $$
declare
  name text;
  n integer;
  versions text;
  mark text := '';
  counts jsonb := '[]';
begin
  for name in select t from private.tables_naming('account_id') t order by array_position(private.goes_along('account_id'), t), t loop
    execute format('select count(*), string_agg(ctid::text || xmin, '','' order by ctid) from %I where account_id = $1', name) into n, versions using p_id;
    counts := counts || jsonb_build_array(jsonb_build_array(name, n));
    mark := md5(concat(mark, versions));
  end loop;
  return jsonb_build_object('counts', counts, 'mark', mark,
    'committed', (select coalesce(jsonb_agg(document_no order by document_no), '[]') from rn_invoices
                  where account_id = p_id and status not in ('draft', 'void')),
    'logins', (select count(*) from profiles where dealer_id = p_id),
    'needed', private.still_needed('account_id', p_id),
    'open', jsonb_build_object(
      'calls', (select count(*) from rn_visits where account_id = p_id and status = 'open'),
      'unsigned', (select count(*) from rn_invoices where account_id = p_id and status in ('draft', 'issued')),
      'deliveries', (select count(*) from rn_invoices where account_id = p_id and status = 'ordered'),
      'machines', (select count(*) from rn_account_equipment where account_id = p_id and ownership = 'loaned' and removed_on is null)));
end $$;
