/*
 * Checks the rules for stock documents, their lines, movements, locations and par levels by acting
 * as logins of different roles and comparing the answer, or the exact refusal, with the expected
 * one. One backend, one distributor and one set of logins and locations are built up front and
 * shared, so tests measure stock as a difference or use part numbers of their own. The
 * table-driven tests put a document directly into a state, try one act on it through a login and
 * reduce the answer to a few words. The later tests walk whole flows, such as a load from request
 * to receipt, where each step depends on the one before.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import {
  aDistributor,
  aDocument,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aVan,
  aWarehouse,
  whileUncommitted,
} from './make.ts'

/**
 * Columns differ from table to table, so the compiler will not notice a misspelt column name in
 * these tests.
 */
type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
/**
 * These are filled in `beforeAll`, but `test.each` tables are evaluated earlier, while vitest
 * collects the tests. A table cell that needs one of these ids must therefore be a function that
 * is called inside the test.
 */
let distributor_id: string
/**
 * `van` belongs to `north` and `other` to `south`, so each is the far van for the rep of the other
 * territory.
 */
let north: Row, south: Row, van: Row, other: Row, warehouse: Row
/** `rep` runs the north van, `mate` the south one; `puller` and `checker` stand in the warehouse. */
let who: Record<'admin' | 'rep' | 'mate' | 'puller' | 'checker' | 'driver' | 'store', Login>

// Each step needs ids from earlier ones: the distributor comes before its territories, and the
// territories before their vans, the home store and the reps' logins.
beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id)
  south = await aTerritory(backend, distributor_id)
  van = await aVan(backend, north)
  other = await aVan(backend, south)
  warehouse = await aWarehouse(backend, distributor_id)
  const home = await aStore(backend, north)
  // `puller` and `checker` share one role with the same grants, so a refusal that hits one and not
  // the other depends on the person. The driver gets `verify` without `pull_bulk`, which separates
  // the two rights.
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'build_stock_order')
  await aGrant(backend, distributor_id, 'driver', 'verify')
  const login = (role: string, more: Row = {}) => backend.login({ role, distributor_id, ...more })
  // The rep's name is spelled out because the discard test expects to read it back from the
  // document.
  who = {
    admin: await login('distributor_admin'),
    rep: await login('fieldhand', { territory_id: north.id, name: 'Nora North' }),
    mate: await login('fieldhand', { territory_id: south.id }),
    puller: await login('warehouse_manager'),
    checker: await login('warehouse_manager'),
    driver: await login('driver'),
    store: await login('parts', { dealer_id: home.id }),
  }
})
// If `testBackend` fails, `backend` is still undefined here, and the `?.` keeps a second error
// from covering the first.
afterAll(() => backend?.stop())

/**
 * This is the clock of the test process, not of the database. Cells that call it directly in a
 * table are stamped at collection, a little before their test runs.
 */
const now = () => new Date().toISOString()

/** A stock document after the acts in `state`, for instance `transfer sent`. It is written past all guards. */
async function paper(state: string, values: Row = {}): Promise<Row> {
  // The first word is the kind and the rest are acts: `transfer sent received` gives kind
  // `transfer` and the acts `sent` and `received`. A misspelt act is silently ignored and leaves
  // the document in an earlier state.
  const [kind, ...done] = state.split(' ')
  const has = (act: string) => done.includes(act)
  // `void` beats `posted`, and kinds other than transfer, load and order are posted from the
  // start: `count` is posted, `transfer sent` is a draft. An act that is absent spreads `false`,
  // which adds no columns. `values` comes last so that a caller can override any column. Because
  // acts are not checked against each other, `load posted` gives a posted load that was never
  // pulled.
  return aRow(backend, 'rn_stock_docs', {
    distributor_id,
    kind,
    location_id: kind === 'order' ? warehouse.id : van.id,
    counterparty_location_id: kind === 'transfer' ? other.id : kind === 'load' ? warehouse.id : null,
    status: has('void') ? 'void' : has('posted') || !['transfer', 'load', 'order'].includes(kind!) ? 'posted' : 'draft',
    created_by: who.rep.id,
    notes: '1 lines requested',
    ...(has('sent') && { sent_at: now(), sent_by: who.rep.id }),
    ...(has('received') && { received_at: now(), received_by: who.mate.id }),
    ...(has('pulled') && { pulled_at: now(), pulled_by: who.puller.id }),
    ...(has('verified') && { verified_at: now(), verified_by: who.checker.id }),
    ...(has('unwanted') && { discard_requested_at: now(), discard_requested_by: who.rep.id }),
    ...values,
  })
}

/**
 * Goes through `aRow` as `paper` does, so a line can be placed on a document that would refuse it
 * from a login, such as a verified load.
 */
const lineOf = (doc: Row, values: Row = {}) =>
  aRow(backend, 'rn_stock_doc_lines', {
    distributor_id,
    stock_doc_id: doc.id,
    part_no: 'K7-5',
    qty_requested: 12,
    ...values,
  })

/**
 * Only builds the row; the caller decides who inserts it. `qty` is signed: negative takes goods
 * off the location, positive adds them. The location is passed apart from the document so that a
 * test can make the two disagree, and `{ id: null }` as the document gives a movement without one.
 */
const moveOf = (doc: Row, location: Row, qty: number, reason: string, more: Row = {}) => ({
  distributor_id,
  location_id: location.id,
  part_no: 'K7-5',
  qty,
  reason,
  stock_doc_id: doc.id,
  ...more,
})

/** An answer in words: `done` if a row came back, `no row`, or the refusal. */
const outcome = ({ data, error }: { data: unknown[] | null; error: { message: string } | null }) =>
  error ? error.message : data!.length ? 'done' : 'no row'

/**
 * Comparing the full text shows which rule refused, not just that something did. Rewording a
 * refusal means changing it here too.
 */
const received = 'This load has already been received.'
const signed = 'This has been signed already.'
const outside = 'This stock location is outside your reach.'
const unpulled = 'The warehouse pulls this load first.'

describe('what may happen to a stock document', () => {
  type Actor = keyof typeof who
  // Delays the lookup of the id: `mine('pulled_by')` is a function, and calling it with `puller`
  // inside the test gives `{ pulled_by: <id of puller> }`.
  const mine = (column: string) => (by: Actor) => ({ [column]: who[by].id })

  // Each row gets a document of its own, so rows do not influence each other. `no row` means that
  // the act found nothing it could touch for that login, while a sentence means that the act was
  // refused with a reason. For example, `load pulled` was pulled by `puller`, so `puller` setting
  // `verified_by` is refused for being the same person, while `rep` is refused for the role.
  test.each<[state: string, by: Actor, change: Row | ((by: Actor) => Row) | 'delete', expected: string]>([
    ['count', 'rep', { notes: 'other' }, 'This count can no longer be changed.'],
    ['count', 'rep', 'delete', 'done'],
    ['count', 'admin', 'delete', 'no row'],
    ['receipt', 'rep', { status: 'draft' }, 'This receipt can no longer be changed.'],
    ['equipment', 'rep', 'delete', 'done'],
    ['order', 'admin', { status: 'posted' }, 'A stock order is placed and received as a whole.'],
    ['order', 'admin', 'delete', 'A stock order is placed and received as a whole.'],

    ['transfer', 'mate', { sent_at: now() }, 'Only the van that sends can sign this.'],
    ['transfer', 'rep', { sent_at: now() }, 'done'],
    ['transfer', 'mate', { received_at: now() }, 'The sender has not signed this transfer yet.'],
    ['transfer', 'mate', 'delete', 'no row'],
    ['transfer', 'rep', 'delete', 'done'],
    ['transfer sent', 'rep', 'delete', 'no row'],
    ['transfer sent', 'rep', { sent_at: null }, signed],
    ['transfer sent', 'rep', { received_at: now() }, 'Only the van it goes to can sign for it.'],
    ['transfer sent', 'mate', { received_at: now() }, 'done'],
    ['transfer sent', 'mate', { status: 'void' }, 'done'],
    ['transfer sent', 'mate', { status: 'posted' }, 'Both ends sign before a transfer is complete.'],
    [
      'transfer sent received',
      'rep',
      { status: 'void' },
      'This transfer has been signed for, so it cannot be declined.',
    ],
    ['transfer sent received', 'mate', { received_at: '2026-01-01T00:00:00Z' }, signed],
    ['transfer sent received', 'rep', { status: 'posted' }, 'Only the van it goes to can sign for it.'],
    ['transfer sent received', 'mate', { status: 'posted' }, 'done'],
    ['transfer sent received posted', 'mate', { notes: 'other' }, 'This transfer can no longer be changed.'],
    ['transfer sent void', 'mate', { received_at: now() }, 'This transfer was declined.'],
    ['transfer sent', 'puller', { status: 'void' }, 'no row'],
    // Verifying posts a load, and would post the transfer, too.
    ['transfer', 'rep', mine('verified_by'), 'This transfer can no longer be changed.'],

    ['load', 'mate', { status: 'posted' }, 'no row'],
    ['load', 'rep', { status: 'posted' }, unpulled],
    ['load pulled', 'rep', { status: 'posted' }, 'done'],
    ['load', 'rep', () => ({ counterparty_location_id: null }), 'This load can no longer be changed.'],
    ['load', 'rep', 'delete', 'done'],
    ['load', 'rep', mine('pulled_by'), 'Your role cannot pull a load.'],
    ['load', 'puller', mine('pulled_by'), 'done'],
    ['load', 'puller', () => ({ pulled_by: who.checker.id }), 'This can only be recorded under your own login.'],
    ['load', 'checker', mine('verified_by'), 'It has to be pulled before anyone can verify it.'],
    ['load', 'puller', { status: 'posted' }, 'This load can no longer be changed.'],
    ['load', 'puller', 'delete', 'no row'],
    ['load', 'rep', { location_id: '00000000-0000-0000-0000-000000000000' }, 'This load can no longer be changed.'],
    ['load pulled', 'checker', mine('pulled_by'), signed],
    ['load pulled', 'puller', { pulled_by: null }, signed],
    ['load pulled', 'puller', mine('verified_by'), 'You pulled this load, so somebody else verifies it.'],
    ['load pulled', 'rep', mine('verified_by'), 'Your role cannot verify a pull.'],
    ['load pulled', 'rep', 'delete', 'This load has been pulled, so only the warehouse can discard it.'],
    ['load pulled', 'puller', 'delete', 'no row'],
    ['load pulled', 'rep', mine('discard_requested_by'), 'done'],
    ['load pulled unwanted', 'rep', 'delete', 'This load has been pulled, so only the warehouse can discard it.'],
    ['load pulled unwanted', 'rep', { discard_requested_by: null }, 'done'],
    ['load pulled unwanted', 'puller', 'delete', 'done'],
    ['load pulled verified', 'puller', { verified_by: null }, 'done'],
    ['load pulled verified', 'rep', { verified_by: null }, 'Your role cannot verify a pull.'],
    ['load pulled posted', 'rep', { status: 'draft' }, received],
    ['load pulled posted', 'checker', mine('verified_by'), received],
    ['load pulled posted', 'rep', 'delete', received],
  ])('%s: %s, %o → %s', async (state, by, change, expected) => {
    const doc = await paper(state)
    const docs = who[by].client.from('rn_stock_docs')
    // A change is either the word `delete`, a plain row of values, or a function that gets the
    // acting login's key and returns the values.
    const act = change === 'delete' ? docs.delete() : docs.update(typeof change === 'function' ? change(by) : change)
    // An update or delete that matches nothing is not an error; it answers with an empty list,
    // which `outcome` turns into `no row`. Without the `select` there would be no list to count.
    const answer = await act.eq('id', doc.id).select('id')
    expect(outcome(answer)).toBe(expected)
    // The row is read with direct SQL because the login may not be able to see it. Comparing the
    // whole row also catches a refused act that still altered a stamp or a name.
    if (expected !== 'done')
      expect(await backend.sql('select * from rn_stock_docs where id = $1', [doc.id])).toEqual([doc])
  })

  // The cells are functions because they need location ids. Reach is checked at both ends of a
  // transfer: the rep is refused with the warehouse as the far end, and also with the mate's van
  // as the sending end. An `equipment` document is looser, since the rep may name the south van on
  // it.
  test.each<[by: Actor, doc: () => Row, expected: string]>([
    ['rep', () => ({ kind: 'count', status: 'posted', location_id: van.id }), 'done'],
    ['rep', () => ({ kind: 'count', status: 'posted', location_id: warehouse.id }), outside],
    ['puller', () => ({ kind: 'count', status: 'posted', location_id: warehouse.id }), 'done'],
    ['puller', () => ({ kind: 'receipt', status: 'posted', location_id: van.id }), outside],
    ['rep', () => ({ kind: 'equipment', status: 'posted', location_id: other.id }), 'done'],
    ['driver', () => ({ kind: 'equipment', status: 'posted', location_id: warehouse.id }), outside],
    [
      'rep',
      () => ({ kind: 'transfer', status: 'draft', location_id: van.id, counterparty_location_id: warehouse.id }),
      outside,
    ],
    [
      'rep',
      () => ({ kind: 'transfer', status: 'draft', location_id: other.id, counterparty_location_id: van.id }),
      outside,
    ],
    ['rep', () => ({ kind: 'load', status: 'posted', location_id: van.id }), 'This load can no longer be changed.'],
    [
      'rep',
      () => ({ kind: 'load', status: 'draft', location_id: van.id, pulled_by: who.rep.id }),
      'This load can no longer be changed.',
    ],
    [
      'admin',
      () => ({ kind: 'order', status: 'draft', location_id: warehouse.id }),
      'A stock order is placed and received as a whole.',
    ],
  ])('%s inserts %o → %s', async (by, doc, expected) => {
    expect(
      outcome(
        await who[by].client
          .from('rn_stock_docs')
          .insert({ distributor_id, ...doc() })
          .select('id'),
      ),
    ).toBe(expected)
  })

  const verified = 'This load is verified, so nothing can be added to it.'
  // Every document starts with one line, 12 of K7-5, and the act either adds a second or touches
  // that one. On a verified load the rep may not add a line that requests 5, but may add one with
  // 0 requested and 5 received, which records goods that arrived without being asked for. On an
  // unpulled load the two quantities have different owners: the rep changes `qty_requested`, the
  // puller `qty_received`.
  test.each<[state: string, by: Actor, act: 'add' | 'change' | 'remove', line: Row, expected: string]>([
    ['count', 'rep', 'add', {}, 'This count can no longer be changed.'],
    ['order', 'admin', 'change', { qty_requested: 1 }, 'A stock order is placed and received as a whole.'],
    ['transfer', 'rep', 'add', {}, 'done'],
    ['transfer', 'mate', 'change', { qty_requested: 1 }, 'Only the van that sends can sign this.'],
    ['transfer sent', 'rep', 'change', { qty_requested: 1 }, 'This transfer can no longer be changed.'],
    ['transfer sent', 'rep', 'remove', {}, 'no row'],
    ['load', 'rep', 'change', { qty_requested: 1 }, 'done'],
    ['load', 'rep', 'remove', {}, 'done'],
    ['load', 'mate', 'add', {}, outside],
    ['load', 'rep', 'change', { pulled_at: now() }, 'This load can no longer be changed.'],
    ['load', 'puller', 'change', { qty_received: 10 }, 'done'],
    ['load', 'puller', 'change', { qty_requested: 10 }, 'This load can no longer be changed.'],
    ['load', 'puller', 'add', {}, 'This load can no longer be changed.'],
    ['load', 'driver', 'change', { qty_received: 10 }, 'done'],
    ['load', 'driver', 'change', { qty_received: 10, pulled_at: now() }, 'This load can no longer be changed.'],
    ['load pulled', 'puller', 'add', { added_at: now() }, 'done'],
    ['load pulled', 'puller', 'remove', {}, 'no row'],
    ['load pulled verified', 'puller', 'add', { added_at: now() }, verified],
    ['load pulled verified', 'puller', 'change', { qty_received: 10 }, verified],
    ['load pulled verified', 'rep', 'change', { qty_received: 10 }, 'done'],
    ['load pulled verified', 'rep', 'add', { qty_requested: 5 }, verified],
    ['load pulled verified', 'rep', 'add', { qty_requested: 0, qty_received: 5 }, 'done'],
    ['load posted', 'rep', 'change', { qty_received: 10 }, received],
    ['load posted', 'rep', 'remove', {}, received],
  ])('a line of a %s: %s, %s %o → %s', async (state, by, act, values, expected) => {
    const doc = await paper(state)
    // Written past the guards, so even a state that refuses new lines has one to change or remove.
    const line = await lineOf(doc)
    const lines = who[by].client.from('rn_stock_doc_lines')
    // `values` is spread last, so a row with `qty_requested: 0` replaces the default of 1.
    const added = { distributor_id, stock_doc_id: doc.id, part_no: 'B5', qty_requested: 1, ...values }
    // An insert has no row to filter on, so only the change and the removal are narrowed to the
    // existing line.
    const answer = await (act === 'add'
      ? lines.insert(added).select('id')
      : (act === 'change' ? lines.update(values) : lines.delete()).eq('id', line.id).select('id'))
    expect(outcome(answer)).toBe(expected)
    // Selecting by document rather than by line id means that a refused `add` which still left a
    // second line would fail here.
    if (expected !== 'done')
      expect(await backend.sql('select * from rn_stock_doc_lines where stock_doc_id = $1', [doc.id])).toEqual([line])
  })
})

/**
 * Reads stock as the given login sees it. Null can mean that there is no stock row or that this
 * login may not see it, so callers that calculate with the result use `?? 0`.
 */
const onHand = async (by: Login, location: Row, part = 'K7-5') =>
  (
    await by.client
      .from('rn_stock_on_hand')
      .select('on_hand')
      .eq('location_id', location.id)
      .eq('part_no', part)
      .maybeSingle()
  ).data?.on_hand ?? null

test('a new distributor makes its warehouse before its first territory, and only its admin does', async () => {
  // A distributor of its own is needed, because the shared one already has a warehouse and a
  // second is refused as a duplicate.
  const { id } = await aDistributor(backend)
  const make = async (role: string) => {
    const { client } = await backend.login({ role, distributor_id: id })
    const row = { distributor_id: id, kind: 'warehouse', name: 'Warehouse' }
    return outcome(await client.from('rn_stock_locations').insert(row).select('name'))
  }
  // The refusal is tried first, while no warehouse exists, so it can only come from the role.
  expect(await make('warehouse_manager')).toBe('Only a distributor admin can set up a van or a warehouse.')
  expect(await make('distributor_admin')).toBe('done')
})

describe('a load', () => {
  const docs = (by: Login) => by.client.from('rn_stock_docs')

  test('is asked for, pulled, verified by somebody else, and then stands on the van and off the warehouse', async () => {
    // Van, warehouse and part are shared with other tests, so the end of this test is compared
    // with these starting values.
    const before = [await onHand(who.rep, van), await onHand(who.rep, warehouse)]
    const { data: doc } = await docs(who.rep)
      .insert({
        distributor_id,
        location_id: van.id,
        counterparty_location_id: warehouse.id,
        kind: 'load',
        status: 'draft',
        notes: '2 lines requested',
      })
      .select()
      .single()
    // The insert did not send `created_by`, so it has to be filled in from the login.
    expect(doc).toMatchObject({ created_by: who.rep.id, pulled_at: null })
    const { data: lines } = await who.rep.client
      .from('rn_stock_doc_lines')
      .insert([
        { distributor_id, stock_doc_id: doc.id, part_no: 'K7-5', qty_requested: 12, sort: 0 },
        { distributor_id, stock_doc_id: doc.id, part_no: 'B5', qty_requested: 6, sort: 1 },
      ])
      .select('id, sort')
    expect(await docs(who.rep).select('id, rn_stock_doc_lines(count)').eq('id', doc.id).single()).toMatchObject({
      data: { rn_stock_doc_lines: [{ count: 2 }] },
    })

    // Only the K7-5 line gets a received quantity, 10 of the 12 requested; B5 is left without one.
    // The line is found by `sort`, so the test does not rely on the order in which the insert
    // returns its rows.
    await who.puller.client
      .from('rn_stock_doc_lines')
      .update({ qty_received: 10 })
      .eq('id', lines!.find(line => line.sort === 0)!.id)
    // The puller sends a stamp from 2020, and the document must come back with the present time
    // instead. One hour of slack allows for a difference between the two clocks.
    const backdated = { pulled_by: who.puller.id, pulled_at: '2020-01-01T00:00:00Z' }
    const { data: pulled } = await docs(who.puller).update(backdated).eq('id', doc.id).select().single()
    expect(Date.now() - Date.parse(pulled.pulled_at)).toBeLessThan(3_600_000)
    // Only `verified_by` is sent. The change to `posted` and both time stamps must follow from it,
    // and `posted_at` equals `verified_at` because it is one act.
    const { data: posted } = await docs(who.checker)
      .update({ verified_by: who.checker.id })
      .eq('id', doc.id)
      .select()
      .single()
    expect(posted).toMatchObject({ status: 'posted', verified_by: who.checker.id, posted_at: posted.verified_at })

    // Stock moves by the 10 that were pulled, not the 12 requested. From no stock at all the
    // result would be 10 on the van and -10 at the warehouse, as a location may go below zero.
    expect([await onHand(who.rep, van), await onHand(who.rep, warehouse)]).toEqual([
      (before[0] ?? 0) + 10,
      (before[1] ?? 0) - 10,
    ])
    // Six of B5 were requested but none recorded as pulled, so no stock row appears for it. This
    // holds as long as no other test puts B5 on this van.
    expect(await onHand(who.rep, van, 'B5')).toBe(null)
  })

  test('waits for its rep after the verify where the distributor wants it so', async () => {
    // The setting applies to the whole shared distributor, so the test deletes it at the end to
    // give the next tests the usual behaviour.
    const settings = await aRow(backend, 'rn_distributor_settings', { distributor_id, load_posts_on_verify: false })
    const doc = await paper('load pulled')
    const { data } = await docs(who.checker).update({ verified_by: who.checker.id }).eq('id', doc.id).select().single()
    expect(data).toMatchObject({ status: 'draft', posted_at: null })
    // Another warehouse login than the one that verified takes the verification back. Clearing the
    // name must clear the time with it.
    expect(
      (await docs(who.puller).update({ verified_by: null }).eq('id', doc.id).select().single()).data,
    ).toMatchObject({ verified_at: null })
    await backend.sql('delete from rn_distributor_settings where id = $1', [settings.id])
  })

  test('is received once by two devices at once, and its warehouse gives it once', async () => {
    const doc = await paper('load pulled')
    // The line says 12 while the movements below say 7, so the final stock shows which of the two
    // figures counts.
    await lineOf(doc, { qty_received: 12 })
    const before = [await onHand(who.rep, van), await onHand(who.rep, warehouse)]
    const arrived = [moveOf(doc, van, 7, 'load'), moveOf(doc, van, 1, 'load', { part_no: 'B5' })]
    // Both parts go in one insert, so a refusal drops the B5 row together with the K7-5 row.
    const receive = () => who.rep.client.from('rn_stock_moves').insert(arrived).select('id')
    // This insert stands for the other device. It runs as the same rep and for the same load while
    // `receive` is tried, and `receive` must be told that the load has been received.
    const first = `insert into rn_stock_moves (distributor_id, location_id, part_no, qty, reason, stock_doc_id)
      values ($1, $2, 'K7-5', 7, 'load', $3)`
    expect(outcome(await whileUncommitted(backend, who.rep, first, [distributor_id, van.id, doc.id], receive))).toBe(
      received,
    )
    // The query is sent when it is awaited on the next line. The filter on `draft` makes it match
    // only while the load is still open, so a second device closing it would get `no row`.
    const close = docs(who.rep).update({ status: 'posted', posted_at: now() }).eq('id', doc.id).eq('status', 'draft')
    expect(outcome(await close.select('id'))).toBe('done')
    expect(outcome(await receive())).toBe(received)
    // Receiving was tried three times, but the van gains 7 once. The test sends movements for the
    // van only, so the warehouse's -7 has to follow from them.
    expect([await onHand(who.rep, van), await onHand(who.rep, warehouse)]).toEqual([
      (before[0] ?? 0) + 7,
      (before[1] ?? 0) - 7,
    ])
  })

  test('names who asks to have it thrown away, until the request is taken back', async () => {
    const doc = await paper('load pulled')
    // Sends the id alone; the name and the time must follow it, both when it is set and when null
    // withdraws the request.
    const ask = (id: string | null) =>
      docs(who.rep).update({ discard_requested_by: id }).eq('id', doc.id).select().single()
    expect((await ask(who.rep.id)).data).toMatchObject({
      discard_requested_by_name: 'Nora North',
      discard_requested_at: expect.any(String),
    })
    expect((await ask(null)).data).toMatchObject({ discard_requested_by_name: null, discard_requested_at: null })
  })

  test('keeps what an upsert of its lines does not send, also after the verify', async () => {
    const doc = await paper('load pulled verified')
    // `added_at` and `pulled_by` are set here and left out of the upsert below, which must not
    // reset them.
    const line = await lineOf(doc, { added_at: now(), pulled_by: who.puller.id })
    // The row carries its `id`, so the upsert updates the existing line instead of adding another.
    const { error } = await who.rep.client.from('rn_stock_doc_lines').upsert([
      {
        id: line.id,
        stock_doc_id: doc.id,
        distributor_id,
        product_id: null,
        part_no: 'K7-5',
        qty_requested: 12,
        qty_received: 11,
        sort: 0,
      },
    ])
    expect(error).toBe(null)
    const [kept] = await backend.sql('select * from rn_stock_doc_lines where id = $1', [line.id])
    // The whole row is compared, so nothing but the quantity may change. Direct SQL returns it as
    // text with three decimals, hence `'11.000'` and not 11.
    expect(kept).toEqual({ ...line, qty_received: '11.000' })
  })
})

test('a transfer moves both vans once, when the receiving rep signs', async () => {
  const docs = (by: Login) => by.client.from('rn_stock_docs')
  const moves = (by: Login, rows: Row[]) => by.client.from('rn_stock_moves').insert(rows).select('id')
  const { data: doc } = await docs(who.rep)
    .insert({
      distributor_id,
      kind: 'transfer',
      status: 'draft',
      location_id: van.id,
      counterparty_location_id: other.id,
      doc_date: '2026-03-02',
    })
    .select()
    .single()
  // T1 is an ordinary line. T2 asks for a negative quantity, to try a transfer that would run the
  // wrong way.
  await who.rep.client.from('rn_stock_doc_lines').insert(
    [
      ['T1', 3],
      ['T2', -3],
    ].map(([part_no, qty_requested]) => ({ distributor_id, stock_doc_id: doc.id, part_no, qty_requested })),
  )
  const both = [
    moveOf(doc, van, -3, 'transfer', { part_no: 'T1' }),
    moveOf(doc, other, 3, 'transfer', { part_no: 'T1' }),
  ]
  // Nobody has signed yet, so even movements that match the line are refused.
  expect(outcome(await moves(who.mate, both))).toBe('Both ends sign before stock moves.')

  // The rep names the mate as sender, and the document must still record the login that made the
  // update.
  expect(
    (await docs(who.rep).update({ sent_at: now(), sent_by: who.mate.id }).eq('id', doc.id).select().single()).data
      .sent_by,
  ).toBe(who.rep.id)
  expect(
    (await docs(who.mate).update({ received_at: now() }).eq('id', doc.id).select().single()).data.received_by,
  ).toBe(who.mate.id)
  // The rows are right, but the sender writes them; the same rows are accepted from the receiving
  // rep further down. The next attempt comes from the right login with 4 instead of the 3 on the
  // line.
  expect(outcome(await moves(who.rep, both))).toBe('This movement does not fit its document.')
  expect(outcome(await moves(who.mate, [{ ...both[1]!, qty: 4 }]))).toBe('This movement does not fit its document.')
  // The T2 line asks for -3, so the signs turn round: +3 at the sending van and -3 at the
  // receiving one. That agrees with the line's arithmetic and must still be refused, or a transfer
  // could take goods from the van it goes to.
  const backwards = [
    moveOf(doc, van, 3, 'transfer', { part_no: 'T2' }),
    moveOf(doc, other, -3, 'transfer', { part_no: 'T2' }),
  ]
  expect(outcome(await moves(who.mate, backwards))).toBe('This movement does not fit its document.')
  const oneSided = 'A transfer moves the same goods at both vans.'
  // Either half alone would make goods appear or vanish, so the two have to arrive in one insert.
  for (const half of both) expect(outcome(await moves(who.mate, [half]))).toBe(oneSided)
  // Kept as a function because posting is tried twice: refused while no stock has moved, accepted
  // once both halves are in.
  const post = () => docs(who.mate).update({ status: 'posted', posted_at: now() }).eq('id', doc.id).select('id')
  expect(outcome(await post())).toBe(oneSided)
  expect((await moves(who.mate, both)).data).toHaveLength(2)
  // The message also names the constraint, so only its fixed part is checked.
  expect(outcome(await moves(who.mate, both))).toContain('duplicate key')
  expect(outcome(await post())).toBe('done')
  // T1 is used in no other test, so the totals can be stated outright.
  expect([await onHand(who.rep, van, 'T1'), await onHand(who.mate, other, 'T1')]).toEqual([-3, 3])
  // The rep can read the movement at the far van, because it belongs to their document, but not what that van holds.
  expect((await who.mate.client.from('rn_stock_moves').select('id').eq('stock_doc_id', doc.id)).data).toHaveLength(2)
  // The van holds -3 of T1, so null here means that the mate may not see it.
  expect(await onHand(who.mate, van, 'T1')).toBe(null)
})

test('counts and receipts move the location they were taken at, by the clock of the database', async () => {
  // Unlike `paper`, this inserts through the login, so the document passes the same checks as in
  // real use.
  const paperOf = async (by: Login, kind: string, location: Row) =>
    (
      await by.client
        .from('rn_stock_docs')
        .insert({ distributor_id, kind, status: 'posted', location_id: location.id, posted_at: now() })
        .select()
        .single()
    ).data
  const move = async (by: Login, doc: Row, location: Row, qty: number, reason: string, more: Row = {}) =>
    by.client
      .from('rn_stock_moves')
      .insert(moveOf(doc, location, qty, reason, { part_no: 'C1', ...more }))
      .select()
  const count = await paperOf(who.rep, 'count', van)
  // No `doc_date` was sent, so it must be the distributor's own day as the database reckons it,
  // which can differ from the day of the test process.
  const [today] = await backend.sql('select private.today($1)::text as day', [distributor_id])
  expect(count.doc_date).toBe(today!.day)

  // The quantity of a count is the difference, `counted` minus `expected`: -2 - 0 = -2. The stamp
  // from 2020 must be replaced by the present time.
  const { data } = await move(who.rep, count, van, -2, 'count', {
    counted: -2,
    expected: 0,
    occurred_at: '2020-01-01T00:00:00Z',
  })
  expect(Date.now() - Date.parse(data![0].occurred_at)).toBeLessThan(3_600_000)
  // The next three attempts each break one thing: the location, the reason, and the link to a
  // document.
  expect(outcome(await move(who.rep, count, warehouse, 2, 'count'))).toBe('This movement does not fit its document.')
  expect(outcome(await move(who.rep, count, van, 2, 'sale'))).toBe('This movement does not fit its document.')
  expect(outcome(await move(who.rep, { id: null }, van, 2, 'count'))).toBe('This movement does not fit its document.')
  const receipt = await paperOf(who.puller, 'receipt', warehouse)
  // A purchase can only add stock; the same movement with +5 is accepted below.
  expect(outcome(await move(who.puller, receipt, warehouse, -5, 'purchase'))).toBe(
    'This movement does not fit its document.',
  )
  expect(outcome(await move(who.puller, receipt, warehouse, 5, 'purchase', { created_by: who.rep.id }))).toBe(
    'This can only be recorded under your own login.',
  )
  expect(outcome(await move(who.puller, receipt, warehouse, 5, 'purchase'))).toBe('done')
  // C1 belongs to this test alone, so these totals also show that the refused movements left
  // nothing behind.
  expect([await onHand(who.rep, van, 'C1'), await onHand(who.rep, warehouse, 'C1')]).toEqual([-2, 5])

  // The ledger is never rewritten, and paper that moved stock stays.
  expect(
    outcome(await who.admin.client.from('rn_stock_moves').update({ qty: 1 }).eq('stock_doc_id', count.id).select('id')),
  ).toBe('no row')
  expect(
    outcome(await who.admin.client.from('rn_stock_moves').delete().eq('stock_doc_id', count.id).select('id')),
  ).toBe('no row')
  // The table above lets the rep delete a bare count. This one has a movement, and that is what
  // keeps it.
  expect(outcome(await who.rep.client.from('rn_stock_docs').delete().eq('id', count.id).select('id'))).toBe('no row')
  // A movement that belongs to a voided invoice can be deleted, but by the admin and not by the
  // rep. The rep tries first, because once the row is gone `no row` would prove nothing.
  const sold = await aDocument(backend, await aStore(backend, north), { status: 'void' })
  await aRow(backend, 'rn_stock_moves', moveOf({ id: null }, van, -1, 'sale', { invoice_id: sold.id }))
  const clear = (by: Login) => by.client.from('rn_stock_moves').delete().in('invoice_id', [sold.id]).select('id')
  expect([outcome(await clear(who.rep)), outcome(await clear(who.admin))]).toEqual(['no row', 'done'])
})

test('a machine leaves and returns through whoever works its store', async () => {
  const store = await aStore(backend, south)
  const machine = await aRow(backend, 'rn_account_equipment', {
    distributor_id,
    account_id: store.id,
    territory_id: south.id,
    part_no: 'M1',
  })
  await aRow(backend, 'rn_products', { distributor_id, part_no: 'M1', kind: 'equipment' })
  // The store moves to the north only after the machine was recorded under the south. From here on
  // the rep works the store, while the machine still carries the territory it was placed in.
  await backend.sql('update accounts set territory_id = $1 where id = $2', [north.id, store.id])
  const unfit = 'This movement does not fit its document.'
  // Writes the document and then its movement as two requests. If the movement is refused, the
  // empty document is deleted again, which also checks that paper without movements can be
  // removed.
  const act = async (by: Login, location: Row, qty: number, reason: string, part_no = 'M1') => {
    const { data: doc, error } = await by.client
      .from('rn_stock_docs')
      .insert({ distributor_id, kind: 'equipment', status: 'posted', location_id: location.id, created_by: by.id })
      .select()
      .single()
    if (error) return error.message
    const move = moveOf(doc, location, qty, reason, { part_no, equipment_id: machine.id })
    const answer = outcome(await by.client.from('rn_stock_moves').insert(move).select('id'))
    if (answer !== 'done')
      expect(outcome(await by.client.from('rn_stock_docs').delete().eq('id', doc.id).select('id'))).toBe('done')
    return answer
  }
  expect(await act(who.rep, warehouse, -1, 'placement')).toBe('done')
  // The machine is already at the store, so it cannot be placed a second time.
  expect(await act(who.rep, warehouse, -1, 'placement')).toBe(unfit)
  // The store gets a second M1, recorded under a third territory. It must not open that
  // territory's van to the first machine, which is what the refused return checks.
  const third = await aVan(backend, await aTerritory(backend, distributor_id))
  await aRow(backend, 'rn_account_equipment', {
    distributor_id,
    account_id: store.id,
    territory_id: third.territory_id,
    part_no: 'M1',
  })
  expect(await act(who.rep, third, 1, 'return')).toBe(unfit)
  expect(await act(who.rep, van, 1, 'return', 'K7-5')).toBe(unfit)
  // The store stood on the south territory when the machine was placed, so it may go back onto that van.
  expect(await act(who.rep, other, 1, 'return')).toBe('done')
  // The machine is back on the south van, so there is nothing left to return. The two attempts
  // after it fail on the quantity, since one machine is one piece, and on the login, since the
  // store has left the mate's territory.
  expect(await act(who.rep, van, 1, 'return')).toBe(unfit)
  expect(await act(who.rep, van, -2, 'placement')).toBe(unfit)
  expect(await act(who.mate, other, -1, 'placement')).toBe(unfit)

  // Ordered by creation, so that the first and last movement can be told apart below.
  const story = () =>
    who.rep.client
      .from('rn_stock_moves')
      .select('qty, location_id, stock_doc_id')
      .eq('equipment_id', machine.id)
      .order('created_at')
  // Of all the attempts above only the placement and one return were accepted, so a refused one
  // that left a row would show up here.
  expect((await story()).data).toMatchObject([
    { qty: -1, location_id: warehouse.id },
    { qty: 1, location_id: other.id },
  ])
  // If a machine can't be deleted after all, its last movement can be taken back, but none before that.
  const [first, last] = (await story()).data as unknown as [Row, Row]
  // The earlier movement is tried while the later one still exists; after that one is gone, this
  // would no longer test the order.
  expect(
    outcome(await who.rep.client.from('rn_stock_moves').delete().eq('stock_doc_id', first.stock_doc_id).select('id')),
  ).toBe('no row')
  expect(
    outcome(await who.rep.client.from('rn_stock_moves').delete().eq('stock_doc_id', last.stock_doc_id).select('id')),
  ).toBe('done')
  // The document can go only after its movement, because paper that moved stock stays.
  expect(outcome(await who.rep.client.from('rn_stock_docs').delete().eq('id', last.stock_doc_id).select('id'))).toBe(
    'done',
  )
  expect((await story()).data).toHaveLength(1)
})

test('who sees which location, its stock and its levels', async () => {
  await aRow(backend, 'rn_van_par', { distributor_id, location_id: van.id, part_no: 'P1', par: 12 })
  const doc = await paper('count')
  await aRow(backend, 'rn_stock_moves', moveOf(doc, van, 1, 'count', { part_no: 'P1' }))
  // The document is a count of the van, so a login could not write this movement for the
  // warehouse; `aRow` can.
  await aRow(backend, 'rn_stock_moves', moveOf(doc, warehouse, 1, 'count', { part_no: 'P1' }))
  const seen: Row = {}
  for (const [name, { client }] of Object.entries(who)) {
    const locations = await client.from('rn_stock_locations').select('id').in('id', [van.id, other.id, warehouse.id])
    const stock = await client.from('rn_stock_on_hand').select('location_id').eq('part_no', 'P1')
    const par = await client.from('rn_van_par').select('par').eq('part_no', 'P1')
    // Each login gets three counts: locations, stock rows and par levels it can see for part P1.
    seen[name] = [locations.data!.length, stock.data!.length, par.data!.length]
  }
  // Seeing a location does not mean seeing its stock: the driver sees all three locations and no
  // stock. The rep sees the stock of the own van and the warehouse. The mate's single row is the
  // warehouse's, as the south van holds no P1 and the north van is hidden.
  expect(seen).toEqual({
    admin: [3, 2, 1],
    rep: [3, 2, 1],
    mate: [3, 1, 0],
    puller: [3, 1, 0],
    checker: [3, 1, 0],
    driver: [3, 0, 0],
    store: [1, 0, 0],
  })

  // The name differs from the first warehouse's, so the duplicate the admin runs into is not about
  // the name.
  const second = (by: Login) =>
    by.client.from('rn_stock_locations').insert({ distributor_id, kind: 'warehouse', name: 'Second' }).select()
  expect(outcome(await second(who.rep))).toBe('Only a distributor admin can set up a van or a warehouse.')
  expect(outcome(await second(who.admin))).toContain('duplicate key')
  expect(outcome(await who.admin.client.from('rn_stock_locations').delete().eq('id', other.id).select())).toBe('no row')

  // Location and part together identify a level, so this changes the existing 12 rather than
  // adding a row.
  const level = (by: Login, par: number) =>
    by.client
      .from('rn_van_par')
      .upsert(
        { distributor_id, location_id: van.id, part_no: 'P1', par, updated_by: by.id, updated_at: now() },
        { onConflict: 'location_id,part_no' },
      )
      .select('id, part_no, par')
  expect(outcome(await level(who.mate, 1))).toBe(outside)
  // Zero is a level in its own right and must be stored as 0, not treated as missing.
  expect((await level(who.rep, 0)).data).toMatchObject([{ part_no: 'P1', par: 0 }])
})
