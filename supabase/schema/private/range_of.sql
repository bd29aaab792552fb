-- The lowest and the highest value that a column may have, by its type and name. For texts, ids and JSON, `highest` is a number of bytes, and
-- `lowest` is null. If the column is a list, `type` is that of its elements. If several lines below fit, the first one counts.
create or replace function private.range_of(type regtype, name text, out lowest text, out highest text) language sql stable as $$
  select lowest, highest
  from (values
    ('date', '', '1900-01-01', '2200-12-31'),
    ('timestamptz', '', '1900-01-01T00:00Z', '2200-12-31T23:59:59Z'),
    ('integer,numeric', '^(fiscal_)?year$', '1900', '2200'),
    ('numeric', '^(account_)?labor_(rate|cost)$', '0', '10000'),
    ('numeric', '^labor_(time|hours)$', '0', '1000'),
    ('numeric', 'markup$', '-1', '1000'),
    ('integer', '^call_frequency_weeks$', '0', '520'),
    ('numeric', '^par(_at_visit)?$', '0', '999999.999'),
    ('numeric', '^((retail|labor|sold)_)?price$|^((advisor|tech|alt|container)_)?incentive$|^(advisor|tech)_spiff$|^new_(advisor|tech|alt)$|^additional_parts$',
      '0', '999999999'),
    ('numeric', '^(qty.*|lost_qty|counted|expected|ordered|suggested|delivered)$', '-999999.999', '999999.999'),
    ('numeric', 'quota$', '0', '999999999999'),
    ('integer,numeric', '', '-999999999', '999999999'),
    ('text', '^(signature|logo_data)$', null, '1000000'),
    ('text', '^(terms_body|serials|members)$', null, '100000'),
    -- Names, numbers and the like. Lists are sorted and searched by them, so they have to be short.
    ('text', '(^|_)(name|no|short|email|code|title|label|key)$', null, '1000'),
    ('text', '', null, '20000'),
    ('uuid', '', null, '100000'),
    ('jsonb', '', null, '500000')) r (types, names, lowest, highest)
  where type = any (string_to_array(types, ',')::regtype[]) and name ~ names limit 1 $$;
