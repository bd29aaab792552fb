/*
 * Runs a real test backend and checks what its REST addresses answer, mostly through Supabase
 * clients and, where the exact address, headers or body matter, through plain fetch or node:http.
 * One backend and two logins, ann and bob, are shared by the tests; the schema is made once and
 * the basic rows are put back before each test. Requests go in as one of the logins, while
 * backend.sql looks at the database directly, past the row policy, to prepare or verify. Some
 * tests add tables, views or functions and leave them there, so names must not clash between
 * tests.
 */
import { request as begin } from 'node:http'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { SupabaseClient } from '@supabase/supabase-js'
import { signToken } from '../../backend/auth/tokens.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'

let backend: TestBackend
let ann: Login
let bob: Login

// The logins have to exist before any row does, because beforeEach writes their ids into keeper.
// The final revoke covers the tables and views that exist at that moment, so it must stay last.
beforeAll(async () => {
  backend = await testBackend()
  ann = await backend.login({})
  bob = await backend.login({})
  // Only crates has a row policy. It gives no separate check for new rows, so Postgres applies the
  // same condition to what is written. Both views are security_invoker, so the policy applies to
  // whoever asks the view rather than to its owner. The table counted holds 2005 rows to go past
  // two full pages of 1000.
  await backend.sql(`
    create table makers (id int primary key, name text not null, town text);
    create table crates (
      id int primary key, keeper uuid not null default auth.uid(), label text not null unique, maker_id int references makers,
      weight numeric check (weight > 0), packed date, state text not null default 'open', tags text[], notes jsonb
    );
    create table pieces (id int primary key, crate_id int not null references crates on delete cascade, part text);
    create table counted as select n as id, 'N' || n as name from generate_series(1, 2005) n;
    create view scales with (security_invoker = true) as select id, weight > 5 as heavy from crates;
    create view open_crates with (security_invoker = true) as select id, label from crates where state = 'open';

    alter table crates enable row level security;
    create policy own on crates to authenticated using (keeper = (select auth.uid()));
    create function sealed() returns trigger language plpgsql as $$
    begin
      if old.state = 'sealed' then raise exception 'Crate “%” is sealed; "nothing" goes in.', old.label using hint = 'Open it first.'; end if;
      return new;
    end $$;
    create trigger sealed before update on crates for each row execute function sealed();

    create function double(n numeric, plus numeric default 0) returns numeric language sql as 'select n * 2 + plus';
    create function sort_tags(tags text[], how jsonb) returns jsonb language sql as
      'select jsonb_build_object(''how'', how, ''tags'', (select jsonb_agg(t order by t) from unnest(tags) t))';
    create function joined(words text[], day date default null) returns text language sql stable as
      'select array_to_string(words, ''+'') || coalesce(day::text, '''')';
    create function nothing() returns void language sql as '';
    create function no_value() returns int language sql as 'select null::int';
    create function counted_from(first int) returns setof counted language sql stable as 'select * from counted where id >= first';
    create function who() returns table (role text, person uuid) language sql as 'select current_user::text, auth.uid()';
    revoke all on all tables in schema public from anon`)
})
// If beforeAll fails before testBackend has answered, backend is still undefined; the question
// mark keeps that first error from being followed by a second one.
afterAll(() => backend?.stop())

// Every test starts from the same rows, whatever the one before it wrote. The cascade also empties
// tables that refer to makers and were added by a test, such as routes; without it Postgres would
// refuse to truncate makers.
beforeEach(async () => {
  await backend.sql('truncate makers, crates, pieces cascade')
  await backend.sql(`insert into makers values (1, 'Ace', 'Reno'), (2, 'Best', null)`)
  // Crates 1 to 4 belong to ann and 9 to bob, so an answer for ann that holds 9 means that the
  // policy failed. The labels carry commas, quotes, a percent sign, a backslash and a star to try
  // the quoting. Crates 2 and 4 share a packed date, so sorting by it needs a second key, and
  // crate 3 is the sealed one with neither weight, date nor maker.
  await backend.sql(
    `insert into crates (id, keeper, label, maker_id, weight, packed, state, tags, notes) values
    (1, $1, 'Oil, 5 l (new)', 1, 10.50, '2026-01-01', 'open', '{a,b}', '{"a": [1]}'),
    (2, $1, '12" pipe', 2, 2, '2026-01-02', 'open', null, null),
    (3, $1, 'O''Neil; drop table crates --', null, null, null, 'sealed', null, null),
    (4, $1, '50% "off" \\ *', 1, 7, '2026-01-02', 'gone', null, null),
    (9, $2, 'Bob''s', 1, 1, null, 'open', null, null)`,
    [ann.id, bob.id],
  )
  await backend.sql(`insert into pieces values (1, 1, 'x'), (2, 1, 'y'), (3, 2, 'x')`)
})

/**
 * Turns rows into text such as '1,2,4'. No rows give an empty string and null gives undefined, so
 * an empty answer and a missing one stay apart.
 */
const ids = (rows: unknown) => (rows as { id: number }[] | null)?.map(row => row.id).join()

test('filters, order and pages', async () => {
  const crates = () => ann.client.from('crates').select('id')
  // The key is the expected list of ids. An object holds a key only once, so cases with the same
  // result are told apart by spaces, which are trimmed before comparing. For example, ' 2,3' keeps
  // what is neither crate 1 nor gone, and its second branch adds nothing, since the tags {a,b} of
  // crate 1 lack x. In ' 1,2' the branch id.not.in.(1,2,3,4) would fit crate 9, but the policy
  // hides it from ann.
  const cases = {
    '2': crates().eq('label', '12" pipe'),
    '1,2,4': crates().neq('state', 'sealed').order('id'),
    '1': crates().gt('weight', 2).gte('weight', 10.5),
    '2,4': crates().lt('weight', 10.5).lte('packed', '2026-01-02').order('id'),
    '1,3': crates().in('label', ['Oil, 5 l (new)', "O'Neil; drop table crates --", 'none']).order('id'),
    '': crates().in('id', []),
    '3': crates().is('packed', null),
    '1,2,4 ': crates().not('packed', 'is', null).order('id'),
    '4': crates().ilike('label', '%OFF%'),
    '4 ': crates().ilike('label', '50\\% *'),
    '1,2,3': crates().not('label', 'ilike', '*off*').order('id'),
    '1,3 ': crates().or('packed.is.null,label.eq."Oil, 5 l (new)"').order('id'),
    '3,1': crates().or('state.eq.sealed,packed.eq.2026-01-01').neq('id', 2).order('id', { ascending: false }),
    '3,2,4,1': crates().order('packed', { ascending: false, nullsFirst: true }).order('id'),
    '1,2,4,3': crates().order('packed', { nullsFirst: false }).order('id'),
    '2,3': crates().order('id').range(1, 2),
    ' 4': crates().like('label', '%off%'),
    ' ': crates().like('label', '%OFF%'),
    ' 1': crates().contains('tags', ['b', 'a']),
    ' 1 ': crates().contains('notes', { a: [1] }),
    '  1': crates().overlaps('tags', ['z', 'a']),
    ' 1,3': crates().or('id.in.(1,3), and(id.eq.4, state.eq.open)').order('id'),
    ' 2,3': crates().or('not.or(id.eq.1,state.eq.gone),and(id.eq.1,tags.cs.{x,a})').order('id'),
    ' 1,2': crates().or('label.in.("Oil, 5 l (new)","12\\" pipe"),id.not.in.(1,2,3,4)').order('id'),
    '1 ': crates().or('tags.ov.{x,a},label.like.nothing').order('id'),
    '1,2': ann.client.from('open_crates').select('id').order('id'),
  }
  for (const [expected, asked] of Object.entries(cases)) {
    // A client query is sent when it is awaited, so the cases run one after another although they
    // were all built beforehand.
    const { data, error } = await asked
    // The error is compared along with the ids, so a refused request shows its reason. The
    // untrimmed key is the message and names the exact case.
    expect([error, ids(data)], expected).toEqual([null, expected.trim()])
  }
  // Values must arrive as JSON types: the numeric 10.50 as the number 10.5, the array as a list,
  // the jsonb as an object and the date as plain text without a time.
  expect((await ann.client.from('crates').select('label, weight, notes, tags, packed').eq('id', 1)).data).toEqual([
    { label: 'Oil, 5 l (new)', weight: 10.5, notes: { a: [1] }, tags: ['a', 'b'], packed: '2026-01-01' },
  ])
  // A select without columns means all of them, and crates has nine.
  expect(Object.keys((await ann.client.from('crates').select().eq('id', 1).single()).data as object)).toHaveLength(9)
})

test('“is” knows null, true, false and unknown, and the “not” of each', async () => {
  // Each entry holds the state, the crates that have it and the crates that don't. The weights
  // 10.5, 2, null and 7 make heavy true, false, null and true. Crate 3 therefore belongs to “not
  // true” as well as to “not false”, where a plain comparison with null would lose it.
  const cases: [string, string, string][] = [
    ['null', '3', '1,2,4'],
    ['true', '1,4', '2,3'],
    ['false', '2', '1,3,4'],
    ['unknown', '3', '1,2,4'],
  ]
  const scales = () => ann.client.from('scales').select('id').order('id')
  for (const [state, are, others] of cases) {
    expect(ids((await scales().filter('heavy', 'is', state)).data), state).toBe(are)
    expect(ids((await scales().not('heavy', 'is', state)).data), `not ${state}`).toBe(others)
    // The same negation, written inside an or list, takes another way through the address and must
    // give the same rows.
    expect(ids((await scales().or(`heavy.not.is.${state}`)).data), `or not ${state}`).toBe(others)
  }
})

test('a list of values is read as the hosted service reads it', async () => {
  // The labels differ by one space, quote or backslash, so a list that is read slightly
  // differently finds another row or none.
  const labels = [' a', 'a', 'b ', '"q"', 'x,y', 'z\\', '']
  await ann.client.from('crates').insert(labels.map((label, i) => ({ id: 80 + i, label })))
  // Spaces after the opening bracket are dropped, and others are kept: '( a,b )' looks for 'a' and
  // 'b ', while '(b,  a)' looks for an a with two spaces before it and finds nothing. A backslash
  // escapes only inside quotes, so '(z\\,a)' still splits at the comma. '("")' finds nothing
  // although the empty label exists, while '(,a)' does find it.
  const lists: [string, string[]][] = [
    ['( a,b )', ['a', 'b ']],
    ['(b,  a)', []],
    ['(b, a)', [' a']],
    ['(" a","b ")', [' a', 'b ']],
    ['("x,y")', ['x,y']],
    ['(x,y)', []],
    ['("\\"q\\"","z\\\\")', ['"q"', 'z\\']],
    ['(z\\,a)', ['a', 'z\\']],
    ['(b,"q"x)', []],
    ['()', []],
    ['("")', []],
    ['(,a)', ['', 'a']],
  ]
  for (const [list, found] of lists) {
    // The address is written by hand because the client would add its own quotes to the values.
    // The condition id=gte.80 leaves out the crates from beforeEach.
    const address = `${backend.url}/rest/v1/crates?select=label&id=gte.80&label=in.${encodeURIComponent(list)}`
    const rows = (await (await fetch(address, { headers: { authorization: `Bearer ${ann.token}` } })).json()) as {
      label: string
    }[]
    // The service isn't asked for an order, so the labels are sorted here; the expected lists are
    // written in that same order.
    expect(rows.map(row => row.label).sort(), list).toEqual(found)
  }
})

test('one answer holds 1000 rows, a count all of them', async () => {
  // The cap must hold for a table and for a function that returns a set. Having no limit and
  // asking for 5000 both give 1000 rows, the page from 2000 has the last 5 of 2005, and a page
  // that starts past the end is empty and no error as long as no count is asked for.
  for (const rows of [() => ann.client.from('counted').select(), () => ann.client.rpc('counted_from', { first: 1 })]) {
    const pages = [
      rows(),
      rows().limit(5000),
      rows().order('id').range(2000, 2999),
      rows().order('id').range(3000, 3999),
    ]
    expect((await Promise.all(pages)).map(({ data }) => data.length)).toEqual([1000, 1000, 5, 0])
  }
  const counted = () => ann.client.from('counted').select('id', { count: 'exact' }).order('id')
  // Ranges count from 0 and include both ends, so 2003 to 2010 begins at id 2004 and stops at the
  // last row, 2005. The count ignores the page.
  expect(await counted().range(2003, 2010)).toMatchObject({ count: 2005, data: [{ id: 2004 }, { id: 2005 }] })
  expect(await counted().lt('id', 0)).toMatchObject({ count: 0, data: [], status: 200 })
  // With an exact count, a page that starts past the last row is refused with 416, while the line
  // before shows that a filter without matches is an ordinary empty answer.
  expect(await counted().range(3000, 3001)).toMatchObject({ status: 416, error: { code: 'PGRST103' } })
  // A head request brings the count without rows. The ids above 5 number 2000, so the count isn't
  // cut at the 1000 rows of one answer.
  const head = await ann.client.from('counted').select('*', { count: 'exact', head: true }).gt('id', 5)
  expect([head.count, head.data, head.status]).toEqual([2000, null, 200])
})

test('a list of ids may fill the address', async () => {
  // 300 random ids and ann's own, each 36 characters long, make an address of more than 11,000
  // characters. The random ones match nothing, so the four rows are found through the last id of
  // the list.
  const many = Array.from({ length: 300 }, () => crypto.randomUUID())
  const { data } = await ann.client
    .from('crates')
    .select('id')
    .in('keeper', [...many, ann.id])
  expect(data).toHaveLength(4)
})

test('exactly one row, at most one row', async () => {
  const crates = () => ann.client.from('crates').select('id')
  expect((await crates().eq('id', 1).single()).data).toEqual({ id: 1 })
  // Crate 9 exists but is bob's, so for ann this is no row at all. No row and, in the next check,
  // four rows are refused with the same code.
  expect(await crates().eq('id', 9).single()).toMatchObject({ data: null, status: 406, error: { code: 'PGRST116' } })
  expect(await crates().single()).toMatchObject({ data: null, status: 406, error: { code: 'PGRST116' } })
  expect(await crates().eq('id', 9).maybeSingle()).toMatchObject({ data: null, error: null })
  // The update would touch crates 1, 2 and 4. Crate 3 is filtered out because its trigger would
  // raise an error of its own and hide the one that is tested.
  expect(await ann.client.from('crates').update({ weight: 99 }).neq('state', 'sealed').select().single()).toMatchObject(
    { status: 406 },
  )
  // The refusal comes with the write undone: no crate has the new weight, although the number of
  // rows is known only once the update has run.
  expect(await backend.sql('select from crates where weight = 99')).toEqual([])
  // An error inside a view isn't taken for too many rows.
  await backend.sql('create view broken as select 1 as id, (select n from generate_series(1, 2) n) as n')
  // The inner select of the view gives two values where one is allowed, so Postgres itself raises
  // 21000. The answer must be the same 500 with and without single().
  const broken = () => ann.client.from('broken').select()
  for (const asked of [broken(), broken().single()])
    expect(await asked).toMatchObject({ status: 500, error: { code: '21000' } })
})

test('rows bring their parents and the number of their children', async () => {
  // Gives the error in place of the data, so that one comparison covers both and a failed read
  // shows why it failed.
  const read = async (asked: PromiseLike<{ data: unknown; error: unknown }>) => {
    const { data, error } = await asked
    return error ?? data
  }
  // A parent arrives as one object, or null when there is none. The number of children is a list
  // with one entry, and that entry is there with 0 when a crate has no pieces.
  expect(await read(ann.client.from('crates').select('id, makers(name, town), pieces(count)').order('id'))).toEqual([
    { id: 1, makers: { name: 'Ace', town: 'Reno' }, pieces: [{ count: 2 }] },
    { id: 2, makers: { name: 'Best', town: null }, pieces: [{ count: 1 }] },
    { id: 3, makers: null, pieces: [{ count: 0 }] },
    { id: 4, makers: { name: 'Ace', town: 'Reno' }, pieces: [{ count: 0 }] },
  ])
  // With !inner, a filter on the parent also removes the crate. Crates 1 and 2 are open, but the
  // maker of 2 is Best, which isn't in the list, so only 1 is left.
  expect(
    await read(
      ann.client.from('crates').select('id, makers!inner(name)').in('makers.name', ['Ace', 'None']).eq('state', 'open'),
    ),
  ).toEqual([{ id: 1, makers: { name: 'Ace' } }])
  // Without !inner, the same kind of filter only empties the parent: crate 1 stays in the answer
  // and its maker Ace becomes null.
  expect(
    await read(ann.client.from('crates').select('id, makers(*)').eq('makers.name', 'Best').lt('id', 3).order('id')),
  ).toEqual([
    { id: 1, makers: null },
    { id: 2, makers: { id: 2, name: 'Best', town: null } },
  ])

  // Order and limit with a referencedTable count within each crate and not over the whole answer.
  // Crate 1 has pieces 1 and 2 and shows only 2, the first in descending order, while crate 2
  // still shows its own piece 3.
  expect(
    await read(
      ann.client
        .from('crates')
        .select('id, pieces(id, part)')
        .order('id', { referencedTable: 'pieces', ascending: false })
        .limit(1, { referencedTable: 'pieces' })
        .lt('id', 4)
        .order('id'),
    ),
  ).toEqual([
    { id: 1, pieces: [{ id: 2, part: 'y' }] },
    { id: 2, pieces: [{ id: 3, part: 'x' }] },
    { id: 3, pieces: [] },
  ])
  expect(await read(ann.client.from('crates').select('id, pieces!inner(*)').eq('pieces.part', 'y'))).toEqual([
    { id: 1, pieces: [{ id: 2, crate_id: 1, part: 'y' }] },
  ])

  // Two foreign keys lead from routes to makers, so the bare name makers is ambiguous. The name of
  // the constraint or of the column settles it: from_id 1 is Ace and to_id 2 is Best.
  await backend.sql(`create table routes (id int, from_id int references makers, to_id int references makers);
    insert into routes values (1, 1, 2)`)
  const routes = (columns: string) => read(ann.client.from('routes').select(columns))
  expect(await routes('id, makers(name)')).toMatchObject({ code: 'PGRST201' })
  expect(await routes('makers!routes_from_id_fkey(name)')).toEqual([{ makers: { name: 'Ace' } }])
  expect(await routes('makers!to_id!inner(name)')).toEqual([{ makers: { name: 'Best' } }])
  expect(await routes('makers!nothing(name)')).toMatchObject({ code: 'PGRST200' })
  // Pieces reach makers only by way of crates. Such a detour isn't followed; a direct foreign key
  // is needed.
  expect(await read(ann.client.from('pieces').select('id, makers(name)'))).toMatchObject({ code: 'PGRST200' })
})

test('inserts', async () => {
  const crates = () => ann.client.from('crates')
  expect(await crates().insert({ id: 20, label: 'Plain' })).toMatchObject({ status: 201, data: null, error: null })
  // The comma and the quotes would break a carelessly written array literal, and the null inside
  // the jsonb has to stay a JSON null.
  const odd = { tags: ['x, y', '"z"'], notes: { deep: [null, 1.5] } }
  expect(
    (
      await crates()
        .insert({ id: 21, label: '1', ...odd })
        .select('keeper, state, tags, notes')
        .single()
    ).data,
  ).toEqual({ keeper: ann.id, state: 'open', ...odd })

  // The rows have different keys. The columns written are those of both together, and what a row
  // lacks becomes null.
  const rows = [
    { id: 22, label: '2', weight: 1 },
    { id: 23, label: '3', packed: '2026-02-03' },
  ]
  expect((await crates().insert(rows).select('id, weight, packed')).data).toEqual([
    { id: 22, weight: 1, packed: null },
    { id: 23, weight: null, packed: '2026-02-03' },
  ])
  // The column state is not null but has a default. By default the client has the missing state of
  // row 25 written as null, which fails with 23502. With defaultToNull off, the row gets 'open'.
  // The same ids can be sent again because the failed insert kept neither row.
  const uneven = [
    { id: 24, label: '4', state: 'new' },
    { id: 25, label: '5' },
  ]
  expect(await crates().insert(uneven)).toMatchObject({ status: 400, error: { code: '23502' } })
  expect((await crates().insert(uneven, { defaultToNull: false }).select('state')).data).toEqual([
    { state: 'new' },
    { state: 'open' },
  ])
  // An empty list is a valid insert of nothing and not an unreadable body.
  expect((await crates().insert([]).select()).data).toEqual([])
})

test('upserts write only the columns sent', async () => {
  const crates = () => ann.client.from('crates')
  const merged = await crates()
    .upsert([
      { id: 1, label: 'Oil' },
      { id: 30, label: 'New' },
    ])
    .select('id, label, weight')
  // Crate 1 keeps its weight of 10.5 because weight wasn't sent. Writing null to the columns left
  // out would wipe it.
  expect(merged.data).toEqual([
    { id: 1, label: 'Oil', weight: 10.5 },
    { id: 30, label: 'New', weight: null },
  ])
  // The conflict is looked for on label instead of the primary key. This relies on the step
  // before, which renamed crate 1 to 'Oil'.
  const known = await crates()
    .upsert({ id: 1, label: 'Oil', weight: 3 }, { onConflict: 'label' })
    .select('id, weight')
    .single()
  expect(known.data).toEqual({ id: 1, weight: 3 })
  const ignored = await crates()
    .upsert(
      [
        { id: 1, label: 'Other' },
        { id: 31, label: 'Newer' },
      ],
      { ignoreDuplicates: true },
    )
    .select('id')
  // Crate 1 exists, so its row is skipped, and the answer lists only what was really written.
  expect(ignored.data).toEqual([{ id: 31 }])
  // A conflict target needs a unique constraint, which state doesn't have, so Postgres refuses
  // with 42P10.
  expect(await crates().upsert({ id: 40, label: 'x' }, { onConflict: 'state' })).toMatchObject({
    status: 400,
    error: { code: '42P10' },
  })
  // Id 9 is taken by bob's crate, which ann can't see. The upsert turns into an update of that row
  // and the policy refuses it, instead of passing over the row in silence.
  expect(await crates().upsert({ id: 9, label: 'Mine now' })).toMatchObject({ status: 403, error: { code: '42501' } })
})

test('updates and deletes answer what they touched, and no row of anybody else', async () => {
  const crates = () => ann.client.from('crates')
  expect(
    await crates().update({ weight: 5, packed: null }).in('id', [1, 2, 9]).select('id, weight, packed'),
  ).toMatchObject({
    status: 200,
    data: [
      { id: 1, weight: 5, packed: null },
      { id: 2, weight: 5, packed: null },
    ],
  })
  // Without select() a write answers 204 and no rows; with it, 200 and the rows touched.
  expect(await crates().update({ weight: 6 }).eq('id', 1)).toMatchObject({ status: 204, data: null, error: null })
  expect(await crates().delete().in('id', [4, 9]).select('id')).toMatchObject({ status: 200, data: [{ id: 4 }] })
  // A row hidden by the policy counts as no match, so this is an empty answer and no error.
  expect(await crates().update({ weight: 7 }).eq('id', 9).select()).toMatchObject({ data: [], error: null })
  // Read past the policy, crate 9 still has its weight of 1 after three attempts by ann to change
  // or delete it.
  expect(await backend.sql('select id, weight::int from crates order by id')).toEqual([
    { id: 1, weight: 6 },
    { id: 2, weight: 5 },
    { id: 3, weight: null },
    { id: 9, weight: 1 },
  ])
})

test('functions take named arguments', async () => {
  const { client } = ann
  expect((await client.rpc('double', { n: 2.25 })).data).toBe(4.5)
  // Arguments go by name and not by place: 1 * 2 + 1 gives 3, though plus is sent first. The call
  // before leaves plus out and gets its default of 0.
  expect((await client.rpc('double', { plus: 1, n: 1 })).data).toBe(3)
  // Both arguments are JSON lists, but tags has to become a text[] and how stays jsonb. The
  // declared type of the parameter decides, not the look of the value.
  expect((await client.rpc('sort_tags', { tags: ['b"', 'a,'], how: ['{"x"}', null] })).data).toEqual({
    how: ['{"x"}', null],
    tags: ['a,', 'b"'],
  })
  // A void function has no result and answers 204. A function whose result is null has answered,
  // so the next check expects 200.
  expect(await client.rpc('nothing')).toMatchObject({ status: 204, data: null, error: null })
  expect(await client.rpc('no_value')).toMatchObject({ status: 200, data: null, error: null })
  // The call runs with the role and the id of the person who asks, on which the policies depend.
  expect((await client.rpc('who')).data).toEqual([{ role: 'authenticated', person: ann.id }])
  // The result of a set function can be filtered and sorted like a table, also by a column that
  // isn't selected: of the ids 3 to 8, the two highest are N8 and N7.
  expect(
    (
      await client
        .rpc('counted_from', { first: 3 })
        .select('name')
        .lt('id', 9)
        .order('id', { ascending: false })
        .limit(2)
    ).data,
  ).toEqual([{ name: 'N8' }, { name: 'N7' }])
  // A missing required argument and an unknown extra one both mean that no function fits these
  // names, which is answered like a function that doesn't exist.
  for (const args of [{}, { n: 1, more: 2 }, { plus: 1 }]) {
    expect(await client.rpc('double', args)).toMatchObject({ status: 404, error: { code: 'PGRST202' } })
  }
})

test('functions that only read answer to their address, too', async () => {
  const get = { get: true }
  const { client } = ann
  // In an address the arguments travel as text, so the space and the ampersand must survive the
  // encoding and the list must become a text[] again. The plus comes from the function itself.
  expect((await client.rpc('joined', { words: ['a b', 'c&d'] }, get)).data).toBe('a b+c&d')
  expect((await client.rpc('joined', { words: [], day: '2026-01-02' }, get)).data).toBe('2026-01-02')
  // Arguments and filters share one query string. The name first is a parameter of the function,
  // while id is a column of its result.
  expect((await client.rpc('counted_from', { first: 3 }, get).select('name').lt('id', 9).limit(2)).data).toEqual([
    { name: 'N3' },
    { name: 'N4' },
  ])
  expect(await client.rpc('joined', { word: 'a' }, get)).toMatchObject({ status: 404, error: { code: 'PGRST202' } })
  // The function double isn't marked stable, so Postgres takes it as one that may write. Such a
  // function is refused with 405 when called by its address.
  expect(await client.rpc('double', { n: 1 }, get)).toMatchObject({ status: 405, error: { code: '25006' } })
})

test('the database’s own refusals arrive word for word', async () => {
  const crates = () => ann.client.from('crates')
  // Each case holds a request, its status and the part of the error that must match. The first
  // message mixes curly and straight quotes, an apostrophe and dashes, so any escaping on the way
  // would show. Since makers has no row policy, ann's insert there gets as far as the primary key.
  const cases: [PromiseLike<object>, number, object][] = [
    [
      crates().update({ weight: 1 }).eq('id', 3),
      400,
      {
        code: 'P0001',
        message: 'Crate “O\'Neil; drop table crates --” is sealed; "nothing" goes in.',
        hint: 'Open it first.',
        details: null,
      },
    ],
    [
      ann.client.from('makers').insert({ id: 1, name: 'x' }),
      409,
      {
        code: '23505',
        message: 'duplicate key value violates unique constraint "makers_pkey"',
        details: 'Key (id)=(1) already exists.',
      },
    ],
    [crates().insert({ id: 50, label: 'x', maker_id: 7 }), 409, { code: '23503' }],
    [crates().insert({ id: 50, label: 'x', weight: -1 }), 400, { code: '23514' }],
    [crates().insert({ id: 50 }), 400, { code: '23502' }],
    [
      crates().insert({ id: 50, label: 'x', keeper: bob.id }),
      403,
      { code: '42501', message: 'new row violates row-level security policy for table "crates"' },
    ],
    [crates().select().eq('packed', 'tomorrow-ish'), 400, { code: '22007' }],
    [ann.client.from('makers').delete().eq('id', 1), 409, { code: '23503' }],
  ]
  for (const [asked, status, error] of cases) expect(await asked).toMatchObject({ status, error, data: null })
})

test('no statement runs without a limit of time, and one that meets it is no outage', async () => {
  // The function too_slow raises the error of a timeout itself, which saves the test from waiting
  // until a real limit is reached.
  await backend.sql(`
    create function time_limit() returns text language sql as $$ select current_setting('statement_timeout') $$;
    create function too_slow() returns void language plpgsql as $$
      begin raise 'canceling statement due to statement timeout' using errcode = 'query_canceled'; end $$`)
  expect((await ann.client.rpc('time_limit')).data).toBe('8s')
  expect(await ann.client.rpc('too_slow')).toMatchObject({ status: 500, error: { code: '57014' } })
  // The limit belongs to the requests: a statement run directly afterwards reports 0, which in
  // Postgres means no limit.
  expect(await backend.sql('show statement_timeout')).toEqual([{ statement_timeout: '0' }])
})

test('who asks', async () => {
  const ask = (authorization: string) =>
    fetch(`${backend.url}/rest/v1/crates?select=id`, { headers: { authorization } })
  const token = (exp: number, key = backend.keys.signing) => signToken({ role: 'authenticated', sub: ann.id, exp }, key)
  // Token times are in seconds, Date.now() in milliseconds. One minute ahead is valid, and the
  // expired token below takes off 120 seconds, which puts it one minute in the past.
  const soon = Date.now() / 1000 + 60
  // The key without a session is valid but stands for a role whose table rights were revoked, so
  // the database refuses it with 42501. The others fail earlier, as tokens, with PGRST301. The
  // tampered one keeps its header and signature and has only the middle part replaced; the
  // unsigned one ends in a dot with nothing after it.
  const answers: Record<string, [string, number, string]> = {
    'no session': [`Bearer ${backend.keys.publishable}`, 401, '42501'],
    expired: [`Bearer ${token(soon - 120)}`, 401, 'PGRST301'],
    'signed by another': [`Bearer ${token(soon, 'another key')}`, 401, 'PGRST301'],
    tampered: [
      `Bearer ${token(soon).replace(/\.[^.]+\./, `.${btoa(JSON.stringify({ role: 'service_role', exp: soon }))}.`)}`,
      401,
      'PGRST301',
    ],
    unsigned: [
      `Bearer ${[
        { alg: 'none', typ: 'JWT' },
        { role: 'service_role', exp: soon },
      ]
        .map(part => btoa(JSON.stringify(part)))
        .join('.')}.`,
      401,
      'PGRST301',
    ],
    rubbish: ['Bearer a.b.c', 401, 'PGRST301'],
    nobody: ['', 401, 'PGRST301'],
  }
  for (const [who, [authorization, status, code]] of Object.entries(answers)) {
    const answer = await ask(authorization)
    expect([answer.status, (await answer.json()).code], who).toEqual([status, code])
  }
  expect(await backend.anon.rpc('double', { n: 1 })).toMatchObject({ status: 401, error: { code: '42501' } })
  // The secret key isn't held to the row policy: it sees ann's four crates and bob's one.
  expect(await (await ask(`Bearer ${backend.keys.secret}`)).json()).toHaveLength(5)
})

test('many at once, some refused: each stays who it is, and no connection keeps a role or a transaction', async () => {
  const mine = async ({ client }: Login) => ids((await client.from('crates').select('id').order('id')).data)
  // The second row collides with crate 1, so the first must go with it. If crate 60 stayed behind,
  // ann's list of ids would show it.
  const fails = async (client: SupabaseClient) =>
    (
      await client.from('crates').insert([
        { id: 60, label: 'x' },
        { id: 1, label: 'y' },
      ])
    ).status
  // Looks at the connection it happens to get. A role left behind makes current_user differ from
  // session_user. In a transaction left open, now() stays at its start and falls behind
  // statement_timestamp(). The claims must be empty, too.
  const clean = async () =>
    (
      await backend.sql(`select current_user = session_user and now() = statement_timestamp()
    and coalesce(current_setting('request.jwt.claims', true), '') = '' as clean`)
    )[0]!.clean as boolean
  // 25 rounds of six make 150 questions at once, with two people, a visitor without a session and
  // direct statements mixed, so that connections change hands between them.
  const rounds = Array.from({ length: 25 }, () =>
    Promise.all([mine(ann), fails(ann.client), clean(), mine(bob), fails(backend.anon), clean()]),
  )
  for (const round of await Promise.all(rounds)) expect(round).toEqual(['1,2,3,4', 409, true, '9', 401, true])
})

test('with every connection at work the service says that it is there, and what waits for who has left is passed over', async () => {
  // The sequence counts the calls that really ran. Sequences aren't rolled back, so even a call
  // that was undone later would leave its trace.
  await backend.sql(`
    create sequence asked;
    create function slow_report() returns bigint language sql stable security definer as $$ select nextval('asked') $$`)
  // Takes every connection of the pool, so that each request below has to wait for one.
  const busy = await Promise.all(Array.from({ length: backend.pool.options.max }, () => backend.pool.connect()))
  const leaving = new AbortController()
  // init is spread last, so the signal of null given by stays replaces the shared one and that
  // request outlives the abort.
  const ask = (path: string, init: RequestInit = {}) =>
    fetch(`${backend.url}/rest/v1/${path}`, {
      headers: { authorization: `Bearer ${ann.token}`, 'content-type': 'application/json' },
      signal: leaving.signal,
      ...init,
    })
  const write = { method: 'POST', body: JSON.stringify({ id: 77, label: 'Left' }) }
  const gone = [ask('rpc/slow_report'), ask('rpc/slow_report', { method: 'POST', body: '{}' }), ask('crates', write)]
  const stays = ask('rpc/slow_report', { signal: null })
  // The three that will leave and the one that stays must all be waiting before the abort. An
  // earlier abort might stop a request before it has reached the queue.
  await vi.waitFor(() => expect(backend.pool.waitingCount).toBe(4), { timeout: 60_000 })
  leaving.abort()
  // Aborted requests reject, so allSettled is needed here; Promise.all would fail the test.
  await Promise.allSettled(gone)
  // By the time that this later request is answered, the backend has noticed that the others have hung up.
  expect((await fetch(`${backend.url}/auth/v1/health`)).status).toBe(200)
  for (const client of busy) client.release()
  // The first number of the sequence goes to the request that stayed, so neither of the two
  // abandoned calls ran before it.
  expect(await (await stays).json()).toBe(1)
  expect(await backend.sql('select id from crates where id = 77')).toEqual([])
  expect(await backend.sql('select last_value from asked')).toEqual([{ last_value: '1' }])
})

test('whoever sends much at once waits behind their own, and the others have their turn', async () => {
  await backend.sql(`
    create function slow_save() returns void language plpgsql security definer as $$ begin perform pg_sleep(0.1); end $$`)
  let done = 0
  // Attaching then() sends each call at once, and done counts those that have been answered.
  const flood = Array.from({ length: 60 }, () => ann.client.rpc('slow_save').then(() => (done += 1)))
  // Bob asks only once the flood is being worked on; asking earlier would prove nothing about his
  // place in the queue.
  await expect.poll(() => done, { timeout: 30_000 }).toBeGreaterThan(0)
  expect((await bob.client.rpc('slow_save')).error).toBeNull()
  // In a plain queue bob would stand behind all of ann's calls still waiting. Fewer than 40 of the
  // 60 done when he has his answer shows that he was let in between.
  expect(done).toBeLessThan(40)
  // Waits for the rest, so that they don't take connections from the next test.
  await Promise.all(flood)
})

test('more kinds of request than a connection keeps ready', async () => {
  // 450 different offsets, then the first two and the last once more: 0 and 1 come back after
  // hundreds of others, 449 right after its first use with only two in between.
  for (const offset of [...Array(450).keys(), 0, 1, 449]) {
    // A range with equal ends is one row, and offset n holds id n + 1.
    const { data } = await ann.client.from('counted').select('id').order('id').range(offset, offset)
    expect(data).toEqual([{ id: offset + 1 }])
  }
})

test('long answers travel packed, to whoever can unpack them', async () => {
  const ask = async (rows: number, accepted: string) => {
    const headers = { authorization: `Bearer ${ann.token}`, 'accept-encoding': accepted }
    const answer = await fetch(`${backend.url}/rest/v1/counted?order=id&limit=${rows}`, { headers })
    // content-length measures what travels, while fetch unpacks the text by itself. That is why
    // the texts can be compared directly and the lengths still differ.
    const length = Number(answer.headers.get('content-length'))
    return { packing: answer.headers.get('content-encoding'), length, text: await answer.text() }
  }
  // gzip is chosen even when br is offered first, and ten rows stay unpacked although the asker
  // accepts gzip.
  const [plain, packed, short] = [await ask(1000, 'identity'), await ask(1000, 'br, gzip'), await ask(10, 'gzip')]
  expect([plain.packing, packed.packing, short.packing]).toEqual([null, 'gzip', null])
  expect(packed.text).toBe(plain.text)
  expect(packed.length).toBeLessThan(plain.length / 4)
})

test('no browser keeps an answer on the disk, where the next person could find it', async () => {
  // One address for each of three services. Only the header is compared, whatever the status of
  // the answer.
  for (const path of ['rest/v1/crates', 'auth/v1/user', 'functions/v1/admin-users']) {
    const answer = await fetch(`${backend.url}/${path}`, { headers: { authorization: `Bearer ${ann.token}` } })
    expect(answer.headers.get('cache-control'), path).toBe('no-store')
  }
})

test('what changes in the schema is served at once', async () => {
  const { client } = ann
  // Each step changes something that a request has just used, so columns, foreign keys or result
  // types remembered from before would give a wrong answer or an error.
  await backend.sql('create table shelves (id int primary key)')
  expect(await client.from('shelves').insert({ id: 1 }).select()).toMatchObject({ data: [{ id: 1 }] })
  // The default fills the row that is already there with 1, so its maker is Ace without an update.
  await backend.sql(`alter table shelves add column maker_id int references makers default 1`)
  expect(await client.from('shelves').select('maker_id, makers(name)')).toMatchObject({
    data: [{ maker_id: 1, makers: { name: 'Ace' } }],
  })
  // The same request is sent before and after the column changes its type. A statement prepared
  // for the integer can't serve the text column, and the answer must turn from 1 into '1'.
  expect(await client.from('shelves').select('id').eq('id', 1)).toMatchObject({ data: [{ id: 1 }] })
  await backend.sql('alter table shelves alter column id type text')
  expect(await client.from('shelves').select('id').eq('id', 1)).toMatchObject({ data: [{ id: '1' }] })
  // A second foreign key makes the name makers ambiguous, though the same embedding worked a
  // moment ago.
  await backend.sql('alter table shelves add column other_id int references makers')
  expect(await client.from('shelves').select('makers(name)')).toMatchObject({ error: { code: 'PGRST201' } })
  await backend.sql('alter table shelves drop column maker_id')
  expect(await client.from('shelves').select('maker_id')).toMatchObject({ error: { code: '42703' } })

  await backend.sql(`create function shape() returns int language sql as 'select 1'`)
  expect((await client.rpc('shape')).data).toBe(1)
  // The name stays and the kind of result changes, from a single value to a set of rows, so the
  // answer must turn from a number into a list.
  await backend.sql(
    `drop function shape; create function shape() returns setof makers language sql as 'select * from makers where id = 1'`,
  )
  expect((await client.rpc('shape')).data).toEqual([{ id: 1, name: 'Ace', town: 'Reno' }])
  await backend.sql('drop function shape; drop table shelves')
  expect(await client.rpc('shape')).toMatchObject({ status: 404 })
  expect(await client.from('shelves').select()).toMatchObject({ status: 404 })
})

test('a large body takes a login, and one that holds back its end makes way for the next', async () => {
  // The function doesn't exist and the body is nothing but blanks, so no call can succeed. The
  // status tells how far a request got.
  const send = (token: string | undefined, size: number) =>
    fetch(`${backend.url}/rest/v1/rpc/nowhere`, {
      method: 'POST',
      headers: { apikey: backend.keys.publishable, ...(token && { authorization: `Bearer ${token}` }) },
      body: ' '.repeat(size),
    }).then(({ status }) => status)
  const { token } = await backend.login({})
  // 2 ** 17 is 131,072 bytes. Without a login that is too large, with an invalid token the token
  // is refused, and with a valid one the body is taken in and fails as unreadable.
  expect([await send(undefined, 2 ** 17), await send('ended', 2 ** 17), await send(token, 2 ** 17)]).toEqual([
    413, 401, 400,
  ])

  const closed: number[] = []
  // Each request announces 1,048,576 bytes, sends 131,072 and never ends. This takes node:http,
  // where a request can be left open halfway.
  const held = Array.from({ length: 9 }, (_, i) => {
    const request = begin(`${backend.url}/rest/v1/rpc/nowhere`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-length': 2 ** 20 },
    })
    // The listener is also needed for destroy() at the end, since a request given up before its
    // answer reports an error, and an error without a listener would end the process.
    request.on('error', () => closed.push(i)).write(' '.repeat(2 ** 17))
    return request
  })
  // Of nine unfinished requests three are closed and six stay open. The next check shows that a
  // complete body from the same login is still served.
  await expect.poll(() => closed.length, { timeout: 30_000 }).toBe(3)
  expect(await send(token, 2 ** 17)).toBe(400)
  for (const request of held) request.destroy()
})

test('what can’t be served is refused with a sentence, and nothing changes', async () => {
  // Holds a double quote that ends a quoted name, a semicolon, the start of a comment and a single
  // quote that ends a text. It must be treated as an unknown name or a bad value wherever it
  // stands.
  const evil = `x"; drop table crates; --'`
  const at = encodeURIComponent(evil)
  interface Sent {
    method?: string
    body?: string
    headers?: Record<string, string>
  }
  const post = (body: string, headers: Record<string, string> = {}): Sent => ({ method: 'POST', body, headers })
  const patch = (body: string): Sent => ({ method: 'PATCH', body })
  const row = JSON.stringify({ id: 70, label: 'x' })
  // An entry without a second part is a plain GET. Most entries would be refused before anything
  // is written, but some reach the rows: the delete with max-affected=1 matches ann's four crates
  // and must leave them all in place.
  const requests: [string, Sent?][] = [
    // names that do not exist, are not to be named, or would end the quotes
    ['/nowhere'],
    ['/'],
    [`/${at}`],
    ['/crates/1'],
    ['/%ZZ'],
    ['/crates%00'],
    ['/constructor'],
    ['/pg_class'],
    ['/auth.users'],
    ['/rpc/nowhere', post('{}')],
    [`/rpc/${at}`, post('{}')],
    ['/rpc/pg_sleep', post('{"seconds":1}')],
    ['/rpc/sealed', post('{}')],
    ['/rpc/double', post(JSON.stringify({ [evil]: 1 }))],
    ['/crates?select=nothing'],
    [`/crates?select=${at}`],
    ['/crates?select=ctid'],
    ['/crates?select=crates'],
    ['/crates?select='],
    ['/crates?select=id,'],
    ['/crates?select=id:label'],
    ['/crates?select=id::text'],
    ['/crates?select=nowhere(id)'],
    [`/crates?select=makers(${at})`],
    ['/crates?select=pieces(nothing)'],
    ['/crates?select=pieces(count)&pieces.limit=1'],
    ['/crates?select=makers(name)&makers.order=name'],
    ['/crates?select=pieces(part)&pieces.order=nothing'],
    ['/crates?pieces.limit=1'],
    ['/crates?select=makers(id,pieces(id))'],
    ['/crates?select=makers!inner'],
    // more than anybody needs
    ['/crates?select=id,pieces(id),pieces(part)'],
    [`/crates?select=id${',id'.repeat(300)}`],
    [`/crates?or=(id.eq.1${',id.eq.1'.repeat(300)})`],
    ['/crates?nothing=eq.1'],
    [`/crates?${at}=eq.1`],
    ['/crates?makers.name=eq.Ace'],
    [`/crates?or=(${at}.eq.1,id.eq.1)`],
    [`/crates?order=${at}`],
    ['/crates?order=nothing'],
    ['/crates?order=id.up'],
    ['/crates?order=id.asc;drop'],
    // filters and pages that are unknown or can't be read
    ['/crates?id=1'],
    ['/crates?id=like.1'],
    ['/crates?id=constructor.1'],
    ['/crates?id=eq.one'],
    [`/crates?id=eq.${at}`],
    [`/crates?id=in.(1,${at})`],
    ['/crates?id=in.1,2'],
    ['/crates?id=in.(1,2'],
    ['/crates?id=in.(1)2)'],
    ['/crates?state=is.open'],
    ['/crates?label=eq.%00'],
    ['/crates?id=ilike.1'],
    [`/crates?label=ilike.${'*a'.repeat(8000)}`],
    ['/crates?or=id.eq.1'],
    ['/crates?or=(id.eq.1'],
    ['/crates?or=()'],
    ['/crates?or=(id.eq.1,and(id.eq.2)'],
    ['/crates?or=(id.eq.1,and())'],
    ['/crates?or=(id.in.(1,2)'],
    ['/crates?or=(id.in.1)'],
    [`/crates?or=${'(and'.repeat(5000)}(id.eq.1)${')'.repeat(5001)}`],
    ['/crates?label=cs.{a}'],
    ['/crates?tags=cs.a'],
    ['/crates?or=(id.eq.1)x'],
    ['/crates?limit=all'],
    ['/crates?limit=-1'],
    ['/crates?offset=1;drop'],
    ['/crates?limit=1&limit=2'],
    // bodies
    ['/crates', post('{"id": 70,')],
    ['/crates', post('')],
    ['/crates', post('7')],
    ['/crates', post('[1]')],
    ['/crates', post('{}')],
    ['/crates', post('null')],
    ['/crates', post('{"id":70,"label":"\\u0000"}')],
    ['/crates', post('{"__proto__":1}')],
    ['/crates', post(JSON.stringify({ id: 70, label: 'x', [evil]: 1 }))],
    ['/rpc/double', post('[1]')],
    ['/crates', post(`{"id":70,"label":"x","notes":${'['.repeat(1e5)}${']'.repeat(1e5)}}`)],
    ['/crates', post(`"${'x'.repeat(20e6)}"`)],
    [`/crates?columns=${at}`, post(row)],
    [`/crates?on_conflict=${at}`, post(row, { prefer: 'resolution=merge-duplicates' })],
    // parts that mean nothing where they stand, and writes without a filter
    ['/crates?id=eq.1', post(row)],
    ['/crates?limit=1&id=eq.1', patch('{"weight":1}')],
    ['/crates?select=id,makers(id)&id=eq.1', { method: 'DELETE' }],
    ['/crates', patch('{"weight":1}')],
    ['/crates', { method: 'DELETE' }],
    ['/crates?id=eq.1', patch('{}')],
    ['/crates?id=eq.1', patch('[{"weight":1}]')],
    ['/crates', { method: 'PUT', body: row }],
    ['/rpc/double?n=1'],
    ['/rpc/double?limit=1', post('{"n":1}')],
    ['/crates', post(row, { prefer: 'resolution=guess' })],
    ['/crates?id=gt.0', { method: 'DELETE', headers: { prefer: 'handling=strict, max-affected=1' } }],
    ['/crates', { headers: { accept: 'text/csv' } }],
    ['/crates', { headers: { accept: 'application/vnd.pgrst.plan+text; for="application/json"; options=;' } }],
    ['/crates', { headers: { prefer: 'count=planned' } }],
    ['/users', { headers: { 'accept-profile': 'auth' } }],
  ]
  // Takes the full content of crates and the number of entries in pg_class, so a changed row as
  // well as a table made or dropped shows in the comparison.
  const state = () =>
    backend.sql(
      `select (select json_agg(c order by id) from crates c) as crates, (select count(*) from pg_class) as tables`,
    )
  const before = await state()
  // The empty default lets the entries without a second part be taken apart like the others.
  for (const [path, { method = 'GET', body, headers } = {}] of requests) {
    const answer = await fetch(`${backend.url}/rest/v1${path}`, {
      method,
      body,
      headers: { authorization: `Bearer ${ann.token}`, ...headers },
    })
    const { code, message } = (await answer.json()) as Record<string, unknown>
    // Any status from 400 to 499 will do, but the body must be JSON with a code and a message. The
    // label is cut at 100 characters because some of these requests are very long.
    expect(
      [Math.floor(answer.status / 100), typeof code, typeof message],
      `${method} ${path} ${body}`.slice(0, 100),
    ).toEqual([4, 'string', 'string'])
  }
  expect(await state()).toEqual(before)
  // The answer to a head request has no body, so the client must report an error without a message
  // to read.
  expect((await ann.client.from('nowhere').select('*', { head: true, count: 'exact' })).error).not.toBeNull()
})

test('nothing of a refused request stays behind', async () => {
  // No other request has such a limit. Those that were answered do stay, each on its connection.
  for (let limit = 901; limit <= 920; limit++) {
    // The text 'nobody' is no integer, so each of the twenty requests fails on its value. The
    // limit is part of the statement's text, which makes these statements recognisable.
    const { status } = await ann.client.from('crates').select('id').eq('id', 'nobody').limit(limit)
    expect(status).toBe(400)
  }
  // The pattern fits 'limit 901 offset' up to 'limit 920 offset'. The view lists the statements of
  // the connection that asks.
  const left = await backend.sql(`select name from pg_prepared_statements where statement ~ 'limit 9\\d\\d offset'`)
  expect(left).toEqual([])
})
