// What happens as a whole at a van and in the warehouse, also when two people press at the same instant: nothing moves twice, nothing is
// lost, and nobody is told what isn't so.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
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
  type Row,
} from './make.ts'

/**
 * The backend is started once for the file, while distributor, van, warehouse and logins are made
 * anew before each test. Sums over a location therefore start from nothing, and a test can compare
 * them with plain numbers.
 */
let backend: TestBackend
let distributor_id: string
let territory: Row, van: Row, warehouse: Row
/** `rep` and `mate` share the van; `puller` and `checker` stand in the warehouse. */
let rep: Login, mate: Login, puller: Login, checker: Login

beforeAll(async () => {
  backend = await testBackend()
})
// `backend` is still undefined if `testBackend` threw. The `?.` then keeps the teardown from
// adding a second error to the one that matters.
afterAll(() => backend?.stop())

beforeEach(async () => {
  distributor_id = (await aDistributor(backend)).id
  // Later tests have `puller` pull loads and place stock orders and `checker` verify, so the role
  // gets these grants before the logins are made.
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'build_stock_order')
  territory = await aTerritory(backend, distributor_id)
  van = await aVan(backend, territory)
  warehouse = await aWarehouse(backend, distributor_id)
  // The four logins share distributor and territory, so what tells `rep` and `mate` from `puller`
  // and `checker` is their role.
  const login = (role: string) => backend.login({ role, distributor_id, territory_id: territory.id })
  ;[rep, mate] = [await login('fieldhand'), await login('fieldhand')]
  ;[puller, checker] = [await login('warehouse_manager'), await login('warehouse_manager')]
})

/** What a location holds, by plain SQL. */
async function holds({ id }: Row): Promise<Record<string, number>> {
  // Stock is the sum of signed moves, so a warehouse that has merely given 12 pieces away shows
  // -12. A part whose moves cancel out stays in the result as 0, while a part without moves is
  // missing from it. Spellings are not merged: `A` and `a` are two keys.
  const rows = await backend.sql(
    'select part_no, sum(qty)::float as qty from rn_stock_moves where location_id = $1 group by 1 order by 1',
    [id],
  )
  return Object.fromEntries(rows.map(({ part_no, qty }) => [part_no, qty]))
}

/**
 * An error is returned as its message instead of being thrown. A test can thus expect a refusal
 * with `toBe('...')` and an answer with `toMatchObject`, and a call that loses a race doesn't
 * break off the `Promise.all` it runs in.
 */
const call = async (by: Login, name: string, given: Row) => {
  const { data, error } = await by.client.rpc(name, given)
  return (error ? error.message : data) as Row
}

/** Both press at once; who is first is left to chance. */
const together = <One, Other>(one: () => PromiseLike<One>, other: () => PromiseLike<Other>, turn: number) =>
  turn % 2 ? Promise.all([one(), other()]) : Promise.all([other(), one()]).then(([b, a]) => [a, b] as const)

describe('a load', () => {
  // Read in the order of `sort`, which is the order in which the test named the parts; tests that
  // pick a line by its position depend on it. A line that hasn't been counted keeps `received` as
  // null.
  const linesOf = (load: Row) =>
    backend.sql<Row>(
      `select id, part_no, qty_requested::float as asked, qty_received::float as received
       from rn_stock_doc_lines where stock_doc_id = $1 order by sort`,
      [load.id],
    )
  const docs = (by: Login) => by.client.from('rn_stock_docs')

  // `values` replaces the default as a whole and is not merged with it. Passing `{}` makes a load
  // that nobody has pulled, and a caller who passes `verified_by` must repeat `pulled_by`.
  async function aLoad(asked: Record<string, number>, values: Row = { pulled_by: puller.id }): Promise<Row> {
    const load = await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      kind: 'load',
      status: 'draft',
      location_id: van.id,
      counterparty_location_id: warehouse.id,
      ...values,
    })
    // The position in `asked` becomes `sort`. On a pulled load the received figure starts out
    // equal to the one asked for, and on an unpulled one it is null.
    for (const [sort, [part_no, qty]] of Object.entries(asked).entries())
      await aRow(backend, 'rn_stock_doc_lines', {
        distributor_id,
        stock_doc_id: load.id,
        part_no,
        qty_requested: qty,
        qty_received: values.pulled_by === undefined ? null : qty,
        sort,
      })
    return load
  }

  /** The load ticket as somebody reads it now, with what they have counted of it. */
  async function sheet(load: Row, counted: Record<string, number>) {
    // `p_lines` is what the person says has come, `p_seen` the figures they had before them, so
    // that the server can tell whether the ticket has changed since. With `{ B: 1 }` for a B of 3,
    // `p_lines` says 1 and `p_seen` says 3. `??` lets a count of 0 through, which means that none
    // came.
    const lines = await linesOf(load)
    return {
      p_load: load.id,
      p_lines: lines.map(({ id, part_no, asked, received }) => ({
        id,
        part_no,
        asked,
        received: counted[part_no] ?? received,
      })),
      p_seen: lines.map(({ id, asked, received }) => ({ id, qty_requested: asked, qty_received: received })),
    }
  }
  const receive = (by: Login, given: Row) => call(by, 'rn_load_receive', given)

  test('is received whole, with what came unasked, and once however often it is sent', async () => {
    const load = await aLoad({ A: 12, B: 3, C: 5 })
    const given = await sheet(load, { B: 1, C: 0 })
    // D goes into `p_lines` alone. It has no entry in `p_seen`, as it didn't stand on the ticket,
    // and is later found there as asked 0, received 2.
    given.p_lines.push({ id: randomUUID(), part_no: 'D', asked: 0, received: 2 })
    const answer = await receive(rep, given)
    expect(answer).toMatchObject({ mine: true, otherwise: [] })
    // C was counted as 0 and so makes no move: it is missing from the stock, not listed with 0.
    expect(answer.hand.map(({ part_no, on_hand }: Row) => [part_no, on_hand])).toEqual([
      ['A', 12],
      ['B', 1],
      ['D', 2],
    ])
    // The same sheet a second time gets the same answer, and the sums below show 12 of A, not 24.
    expect(await receive(rep, given)).toEqual(answer)
    expect([await holds(van), await holds(warehouse)]).toEqual([
      { A: 12, B: 1, D: 2 },
      { A: -12, B: -1, D: -2 },
    ])
    expect((await linesOf(load)).map(({ part_no, asked, received }) => `${part_no} ${asked} ${received}`)).toEqual([
      'A 12 12',
      'B 3 1',
      'C 5 0',
      'D 0 2',
    ])
    expect(await backend.sql('select status from rn_stock_docs where id = $1', [load.id])).toEqual([
      { status: 'posted' },
    ])

    // A part that was added after the load was verified may have come all the same.
    const late = await sheet(await aLoad({ A: 1 }, { pulled_by: puller.id, verified_by: checker.id }), {})
    late.p_lines.push({ id: randomUUID(), part_no: 'E', asked: 3, received: 3 })
    expect(await receive(rep, late)).toMatchObject({ mine: true, otherwise: [] })
  })

  test('is not received as somebody else has left it meanwhile, nor by whom it does not concern', async () => {
    const load = await aLoad({ A: 12, B: 3 })
    const given = await sheet(load, {})
    const [, b] = (await linesOf(load)) as [Row, Row]
    // The warehouse lowers B from 3 to 2 after `rep` has read the sheet, so `p_seen` no longer
    // agrees with the line.
    await puller.client.from('rn_stock_doc_lines').update({ qty_received: 2 }).eq('id', b.id)
    // The answer carries the line as it stands now. The van stays empty, so the refusal covers A
    // as well, although A hadn't changed.
    expect((await receive(rep, given)).changed).toMatchObject([{ id: b.id, qty_requested: 3, qty_received: 2 }])
    expect(await holds(van)).toEqual({})

    await backend.sql('update rn_stock_docs set pulled_by = null where id = $1', [load.id])
    // Read again after the change, so that its `p_seen` agrees. What refuses it now is the missing
    // pull and not an outdated figure.
    const again = await sheet(load, {})
    expect(await receive(rep, again)).toBe('The warehouse pulls this load first.')
    // The same move written straight into the table, past the function. It meets the same refusal,
    // so the rule holds for devices that write rows themselves.
    const move = { distributor_id, location_id: van.id, part_no: 'A', qty: 12, reason: 'load', stock_doc_id: load.id }
    expect((await rep.client.from('rn_stock_moves').insert(move)).error?.message).toBe(
      'The warehouse pulls this load first.',
    )
    // With this setting the unpulled load may be received by its own rep. The two who may not are
    // tried first, because once `rep` has received it the load is posted and their answers would
    // prove nothing.
    await aRow(backend, 'rn_distributor_settings', { distributor_id, reps_pull_own_loads: true })
    expect(await receive(checker, again)).toBe('This load can no longer be changed.')
    // Same distributor and role, but another territory. The answer is null and not a message.
    const stranger = await backend.login({
      role: 'fieldhand',
      distributor_id,
      territory_id: (await aTerritory(backend, distributor_id)).id,
    })
    expect(await receive(stranger, again)).toBe(null)
    expect(await receive(rep, again)).toMatchObject({ mine: true })
    // B is 2, the figure the warehouse left, since `again` was read after that change.
    expect(await holds(van)).toEqual({ A: 12, B: 2 })
  })

  test('comes out of the warehouse that there is, whatever its ticket names', async () => {
    // The ticket is written without a source, and the row that comes back already names the
    // warehouse.
    const { data } = await docs(rep)
      .insert({ distributor_id, kind: 'load', status: 'draft', location_id: van.id, counterparty_location_id: null })
      .select()
      .single()
    expect(data).toMatchObject({ counterparty_location_id: warehouse.id })
  })

  test('two people receive it at the same instant', async () => {
    for (let turn = 0; turn < 20; turn++) {
      // A new part number for each turn keeps the balance of this turn apart from those before it.
      const load = await aLoad({ [`A${turn}`]: 10 })
      // Both sheets are read before either is sent, so their `p_seen` are equal and differ from
      // nothing on the ticket. `rep` found 10 and `mate` 7.
      const [mine, theirs] = [await sheet(load, {}), await sheet(load, { [`A${turn}`]: 7 })]
      // The parity of `turn` decides which request is started first. The results come back in the
      // order of the arguments either way, so `one` is what `rep` was told.
      const [one, other] = await together(
        () => receive(rep, mine),
        () => receive(mate, theirs),
        turn,
      )
      // 10 means that `rep` came first, 7 that `mate` did. 17 would mean that both receipts were
      // posted.
      const { [`A${turn}`]: aboard } = await holds(van)
      // Whoever comes second is told what was received instead of their own count.
      const second = { mine: false, otherwise: [{ counted: aboard === 10 ? 7 : 10, taken: aboard }] }
      // The pair is turned so that the winner stands first, then both outcomes are held against
      // the same expectation.
      expect(aboard === 10 ? [one, other] : [other, one]).toMatchObject([{ mine: true, otherwise: [] }, second])
      expect((await holds(warehouse))[`A${turn}`]).toBe(-aboard!)
    }
  })

  test('its rep receives it while the warehouse verifies it, and adds to it', async () => {
    for (let turn = 0; turn < 20; turn++) {
      const [a, b] = [`A${turn}`, `B${turn}`]
      const load = await aLoad({ [a]: 10 })
      const given = await sheet(load, { [a]: 7 })
      // Three writes race here, not two: the added line and the verification are started together,
      // and nothing fixes which of them lands first.
      const [received, [added, verified]] = await together(
        () => receive(rep, given),
        () =>
          Promise.all([
            puller.client.from('rn_stock_doc_lines').insert({
              distributor_id,
              stock_doc_id: load.id,
              part_no: b,
              qty_requested: 2,
              qty_received: 2,
              added_at: '2026-10-13',
            }),
            docs(checker).update({ verified_by: checker.id }).eq('id', load.id).eq('status', 'draft').select('status'),
          ]),
        turn,
      )
      const aboard = await holds(van)
      // The verification may succeed or come too late. On success there is no message and `??`
      // puts in the expected one, so any other error still fails the test.
      expect(verified.error?.message ?? 'This load has already been received.').toBe(
        'This load has already been received.',
      )
      // With `changed`, the new line got in before the receipt, so adding it must have worked.
      // Otherwise the load was posted by one of the two: by `rep` with the 7 he counted, or by the
      // verification with the 10 that stood on the ticket, and then `mine` is false.
      if (received.changed) expect(added.error).toBe(null)
      else expect([received.mine, aboard[a]]).toEqual(received.mine ? [true, 7] : [false, 10])
      // A part that was added to the load is on the van, or the person who added it was told that it is too late.
      if (aboard[a] !== undefined) expect(aboard[b] ?? null).toBe(added.error ? null : 2)
      // If nothing was posted, neither place has a move for the part and both are undefined. The
      // branch is needed because `-undefined` is NaN.
      expect((await holds(warehouse))[a]).toBe(aboard[a] === undefined ? undefined : -aboard[a])
    }
  })

  test('a receipt that a device has written by half is closed as it was counted', async () => {
    // Writes the counted line and the van's move through the tables and stops there, without
    // touching the status of the document or the warehouse.
    const halfWay = async () => {
      const load = await aLoad({ A: 10 })
      const move = { distributor_id, location_id: van.id, part_no: 'A', qty: 7, reason: 'load', stock_doc_id: load.id }
      await rep.client.from('rn_stock_doc_lines').update({ qty_received: 7 }).eq('stock_doc_id', load.id)
      expect((await rep.client.from('rn_stock_moves').insert(move)).error).toBe(null)
      return load
    }
    const load = await halfWay()
    // The move that already stands for this load closes it to new lines, although its receipt
    // isn't finished.
    const added = { distributor_id, stock_doc_id: load.id, part_no: 'B', qty_requested: 2, added_at: '2026-10-13' }
    expect((await puller.client.from('rn_stock_doc_lines').insert(added)).error?.message).toBe(
      'This load has already been received.',
    )
    // Verifying finishes the receipt with the 7 that were counted, not the 10 that were asked for,
    // and the warehouse gets the missing -7.
    const { data } = await docs(checker).update({ verified_by: checker.id }).eq('id', load.id).select('status')
    expect([data, await holds(van), await holds(warehouse)]).toEqual([[{ status: 'posted' }], { A: 7 }, { A: -7 }])

    // The same half receipt, now finished by `rep`, who sends 9 this time. The 7 already written
    // stand, and `otherwise` tells him of the difference. Two loads of 7 make the 14 below.
    const next = await halfWay()
    expect(await receive(rep, await sheet(next, { A: 9 }))).toMatchObject({
      mine: true,
      otherwise: [{ part_no: 'A', counted: 9, taken: 7 }],
    })
    expect([await holds(van), await holds(warehouse)]).toEqual([{ A: 14 }, { A: -14 }])
  })

  test('is signed for the figures that stand on it', async () => {
    // `{}` leaves the load unpulled, so its line is 12 asked and null received.
    const load = await aLoad({ A: 12 }, {})
    const [line] = (await linesOf(load)) as [Row]
    // The figures the signer saw travel with the update in `seen`. A signature that doesn't fit
    // them shows as an empty list of rows, so the tests look at the rows and not for an error.
    const pull = async (...seen: Row[]) =>
      (await docs(puller).update({ pulled_by: puller.id, seen }).eq('id', load.id).select('pulled_by, seen')).data
    const { id } = line
    // Claims 12 received where the line still has null.
    expect(await pull({ id, qty_requested: 12, qty_received: 12 })).toEqual([])
    // An empty list fails too: the load has a line that the signer doesn't mention.
    expect(await pull()).toEqual([])
    // The opposite case, a line that the signer saw and the load doesn't have. It is sent along
    // with the right figures for A, so the extra line alone is the reason for the refusal.
    const gone = { id: randomUUID(), qty_requested: 1, qty_received: null }
    expect(await pull({ id, qty_requested: 12, qty_received: null }, gone)).toEqual([])
    // Only the exact match is signed. `seen` reads back as null: it serves the comparison and
    // isn't kept on the row.
    expect(await pull({ id, qty_requested: 12, qty_received: null })).toEqual([{ pulled_by: puller.id, seen: null }])
  })

  test('a special order that comes onto it while it is verified goes with the next one', async () => {
    const store = await aStore(backend, territory)
    for (let turn = 0; turn < 10; turn++) {
      const load = await aLoad({ A: 12 })
      const special = await aRow(backend, 'rn_special_orders', {
        distributor_id,
        account_id: store.id,
        part_no: 'S',
        qty: 2,
        requested_by: rep.id,
        approved_at: '2026-03-01',
      })
      const lines = [{ part_no: 'S', qty: 2 }]
      // The answer is the id of the new document, which the next step uses to find the line to
      // receive.
      const order = await call(puller, 'rn_stock_order_place', {
        p_notes: '',
        p_lines: lines,
        p_specials: [special.id],
      })
      const [{ id }] = (await linesOf({ id: order })) as [Row]
      // Receiving the stock order puts the special order on a load at the moment the open load is
      // being verified.
      const [said] = await together(
        () => call(puller, 'rn_stock_order_receive', { p_doc: order, p_received: [{ id, qty: 2 }] }),
        () => docs(checker).update({ verified_by: checker.id }).eq('id', load.id).select('status'),
        turn,
      )
      expect(said.loaded).toHaveLength(1)
      // Looks for the special order on tickets that are still drafts. Exactly one row must come
      // back: none would mean that it was lost with the verified load, two that it would be
      // delivered twice.
      const waiting = await backend.sql(
        `select d.id, o.loaded_at is not null as loaded from rn_stock_doc_lines l
         join rn_stock_docs d on d.id = l.stock_doc_id join rn_special_orders o on o.id = l.special_order_id
         where o.id = $1 and d.status = 'draft'`,
        [special.id],
      )
      expect(waiting).toEqual([{ id: expect.any(String), loaded: true }])
      // If nobody finds the part in the load, its special order is on no ticket any more.
      const next = { id: waiting[0]!.id }
      // A load has to be pulled before its rep can receive it, so the ticket is signed first.
      await docs(puller).update({ pulled_by: puller.id }).eq('id', next.id)
      // S is counted as 0. The order's `loaded_at` is then emptied, which leaves it free to go on
      // another ticket.
      expect(await receive(rep, await sheet(next, { S: 0 }))).toMatchObject({ mine: true })
      expect(await backend.sql('select loaded_at from rn_special_orders where id = $1', [special.id])).toEqual([
        { loaded_at: null },
      ])
    }
  })
})

describe('a count', () => {
  // The reason is `sale` unless another is given, even where the quantity is positive; these tests
  // look at the quantities.
  const move = (part_no: string, qty: number, reason = 'sale') =>
    aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no, qty, reason })
  /** A row of the count sheet. `seen`: the stock that the sheet showed for each spelling of the part. */
  const row = (part_no: string, counted: number | null, seen: Row = {}) => ({ part_no, counted, seen })
  // Each call is a new count unless `more` brings a `p_id`. It is spread last, so it can replace
  // the id, to play a repeated press, or the location.
  const post = (by: Login, p_lines: Row[], more: Row = {}) =>
    call(by, 'rn_count_post', { p_id: randomUUID(), p_location: van.id, p_lines, ...more })
  // One entry per document of the van, in the order they were made. An empty list proves that a
  // refused count left no document behind.
  const notes = async () =>
    (await backend.sql(`select notes from rn_stock_docs where location_id = $1 order by created_at`, [van.id])).map(
      doc => doc.notes as string,
    )

  test('brings the van to what is there, and once however often it is sent', async () => {
    await move('A', 5)
    await move('B', 3)
    // Four cases in one sheet: A differs from the stock, B agrees with it, C has no stock yet and
    // is measured from 0, and D was left empty, which is not a count of 0.
    const lines = [row('A', 7.5, { A: 5 }), row('B', 3, { B: 3 }), row('C', 2), row('D', null)]
    const p_id = randomUUID()
    const answer = await post(rep, lines, { p_id })
    expect(answer).toMatchObject({
      moved: null,
      hand: [{ on_hand: 7.5 }, { on_hand: 3 }, { part_no: 'C', on_hand: 2 }],
    })
    expect(await post(rep, lines, { p_id })).toEqual(answer)
    // The answer was lost, and somebody has counted A again before the second press. What was posted for B isn't compared with the sale since then.
    lines[0]!.counted = 7
    // The repeat must take the new figure for A, from 7.5 to 7, and leave B at 3 - 1 = 2. Bringing
    // B back to 3 would undo the sale. The note stays at 3 counted, 2 adjusted, because the repeat
    // belongs to the same document.
    await move('B', -1)
    expect(await post(rep, lines, { p_id })).toMatchObject({ moved: null })
    expect([await holds(van), await notes()]).toEqual([{ A: 7, B: 2, C: 2 }, ['3 counted, 2 adjusted']])
    expect(
      await backend.sql(
        `select part_no, counted::float, expected::float from rn_stock_moves where stock_doc_id = $1 order by 1, 2 desc`,
        [p_id],
      ),
    ).toEqual([
      { part_no: 'A', counted: 7.5, expected: 5 },
      { part_no: 'A', counted: 7, expected: 7.5 },
      // The count agreed with the stock, and is written down all the same.
      { part_no: 'B', counted: 3, expected: 3 },
      { part_no: 'C', counted: 2, expected: 0 },
    ])
    // NaN is sent as text, since JSON has no such number. The post isn't refused, but A stays at
    // 7.
    expect(await post(rep, [{ part_no: 'A', counted: 'NaN' }])).toMatchObject({ moved: null })
    expect(await holds(van)).toEqual({ A: 7, B: 2, C: 2 })
    expect(await post(rep, lines, { p_location: warehouse.id })).toBe('This stock location is outside your reach.')
  })

  test('stops whenever the ledger has moved since the sheet was measured against it', async () => {
    await move('A', 5)
    await move('B', 3)
    // The sheet as it was measured: A seen at 5, B shown but not counted, C not in stock. The
    // moves that follow change the stock of all three.
    const lines = [row('A', 5, { A: 5 }), row('B', null, { B: 3 }), row('C', 4)]
    await move('A', 12, 'load')
    await move('B', -1)
    await move('C', 1, 'load')
    // B moved too but is missing from `moved`, as nobody counted it. The stock in `hand` still
    // covers it: 5 + 12 = 17, 3 - 1 = 2, and 1.
    expect(await post(rep, lines)).toMatchObject({
      moved: [
        { part_no: 'A', by: 12 },
        { part_no: 'C', by: 1 },
      ],
      hand: [{ on_hand: 17 }, { on_hand: 2 }, { on_hand: 1 }],
    })
    // The stock moves once more, from 17 to 15, before the corrected sheet is sent. The sheet
    // measured against 17 is stopped again, now by -2.
    await move('A', -2)
    const again = (a: number) => [row('A', 5, { A: a }), row('B', null, { B: 2 }), row('C', 4, { C: 1 })]
    expect((await post(rep, again(17))).moved).toEqual([{ part_no: 'A', by: -2 }])
    // Two refusals have left no document, so the note further down is the first one.
    expect(await notes()).toEqual([])
    expect(await post(rep, again(15))).toMatchObject({ moved: null })
    expect([await holds(van), await notes()]).toEqual([{ A: 5, B: 2, C: 4 }, ['2 counted, 2 adjusted']])
  })

  test('measures a product by the spellings that its row has shown, and by those that came since', async () => {
    const product = (part_no: string, part_short: string) =>
      aRow(backend, 'rn_products', { distributor_id, part_no, part_short })
    // K7 is the short number of both products. Pages take it for the first of them.
    await product('K7-1', 'K7')
    await product('K7-5', 'K7')
    await move('K7-1', 4)
    await move('K7', 1)
    // The row stands for both spellings, so 6 is measured against 4 + 1 = 5. The one piece too
    // many goes to `K7-1`, and `K7` keeps its 1.
    const lines = [row('K7-1', 6, { 'K7-1': 4, K7: 1 })]
    expect(await post(rep, lines)).toMatchObject({ moved: null })
    expect(await holds(van)).toEqual({ K7: 1, 'K7-1': 5 })
    // This spelling wasn't on the sheet, yet it belongs to the same product. Its -2 therefore
    // stops the count.
    await move('k7-1', -2)
    expect((await post(rep, [row('K7-1', 6, { 'K7-1': 5, K7: 1 })])).moved).toEqual([{ part_no: 'K7-1', by: -2 }])
  })

  test('two people count the same van at the same instant', async () => {
    for (let turn = 0; turn < 20; turn++) {
      const part = `A${turn}`
      await move(part, 170)
      // Both saw 170 and counted 165. If both adjustments of -5 were posted, the van would end at
      // 160.
      const lines = [row(part, 165, { [part]: 170 })]
      const answers = await together(
        () => post(rep, lines),
        () => post(mate, lines),
        turn,
      )
      const moved = answers.map(answer => answer.moved as unknown)
      // Exactly one of the two is stopped, and what it is told is the adjustment of the other.
      // Null answers are filtered out.
      expect(moved.filter(Boolean)).toEqual([[{ part_no: part, by: -5 }]])
      expect((await holds(van))[part]).toBe(165)
      // The person who was told about the other count presses again.
      expect(await post(moved[0] ? rep : mate, [row(part, 165, { [part]: 165 })])).toMatchObject({ moved: null })
      expect((await holds(van))[part]).toBe(165)
    }
  })

  describe('holds for its moment', () => {
    let other: Row
    beforeEach(async () => {
      other = await aVan(backend, await aTerritory(backend, distributor_id))
    })

    // Which end stands in `location_id` depends on the kind: for a load it is the van that
    // receives, for a transfer the van that sends.
    const paper = async (kind: string, from: Row, to: Row, qty: number) => {
      const [location_id, counterparty_location_id] = kind === 'load' ? [to.id, from.id] : [from.id, to.id]
      const doc = { distributor_id, kind, status: 'draft', location_id, counterparty_location_id }
      const { id } = await aRow(backend, 'rn_stock_docs', doc)
      const line = { distributor_id, stock_doc_id: id, part_no: 'A', qty_requested: qty }
      // A load line asks for two more than were pulled, 14 against 12 for a `qty` of 12. A balance
      // that used the wrong figure would show it.
      await aRow(backend, 'rn_stock_doc_lines', {
        ...line,
        ...(kind === 'load' && { qty_requested: qty + 2, qty_received: qty }),
      })
      return id as string
    }
    // An update that reaches no row has no error either. Whether it took effect is shown by the
    // balances that are checked later.
    const change = async (by: Login, id: string, values: Row) =>
      expect((await by.client.from('rn_stock_docs').update(values).eq('id', id).select('id')).error).toBe(null)
    // Posts a count of A that must go through: the ledger showed `seen`, and `counted` lay there.
    // The warehouse is counted by `puller`, as it is outside the reach of `rep`.
    const lies = async (place: Row, seen: number, counted: number) =>
      expect(
        await post(place === warehouse ? puller : rep, [row('A', counted, { A: seen })], { p_location: place.id }),
      ).toMatchObject({ moved: null })
    const now = () => new Date().toISOString()
    // Van and warehouse start with 100 of A. `other` gets none, so what it holds later came by
    // transfer.
    beforeEach(async () => {
      for (const { id } of [van, warehouse])
        await aRow(backend, 'rn_stock_moves', {
          distributor_id,
          location_id: id,
          part_no: 'A',
          qty: 100,
          reason: 'purchase',
        })
    })

    test('a load has left the warehouse once it is pulled; what is added to it leaves when it is fetched', async () => {
      const load = await paper('load', warehouse, van, 12)
      const onTheWay = (by: Login, { id }: Row) => call(by, 'rn_on_the_way', { p_location: id })
      expect(await onTheWay(rep, van)).toEqual({ gone: [], coming: [] })
      // Nothing is verified or received yet, but from the pull on the 12 count as gone from one
      // place and coming to the other.
      await change(puller, load, { pulled_by: puller.id })
      const goods = [{ part_no: 'A', qty: 12 }]
      expect([await onTheWay(puller, warehouse), await onTheWay(rep, van)]).toEqual([
        { gone: goods, coming: [] },
        { gone: [], coming: goods },
      ])
      // 88 is just what should lie there: 100 less the 12 on their way. Were the 12 written off as
      // missing for good, the load would take them off a second time and the warehouse would end
      // at 71 instead of 83.
      await lies(warehouse, 100, 88)
      // Added after the warehouse was counted. These 5 were still among the 88, so they must come
      // off on top.
      const added = {
        distributor_id,
        stock_doc_id: load,
        part_no: 'A',
        qty_requested: 5,
        qty_received: 5,
        added_at: now(),
      }
      expect((await puller.client.from('rn_stock_doc_lines').insert(added)).error).toBe(null)
      // The load isn't aboard yet, so 99 means that one piece is missing, and the goods still come
      // on top: 99 + 12 + 5 = 116.
      await lies(van, 100, 99)
      await change(checker, load, { verified_by: checker.id })
      expect([await holds(warehouse), await holds(van)]).toEqual([{ A: 83 }, { A: 116 }])
    })

    test('a transfer has left its van once it is sent, and is on the other once that one signs', async () => {
      const there = await backend.login({ role: 'distributor_admin', distributor_id })
      const id = await paper('transfer', van, other, 3)
      await change(rep, id, { sent_at: now() })
      // The 3 that were sent explain the difference, so they may not be taken off again when their
      // move is written.
      await lies(van, 100, 97)
      await change(there, id, { received_at: now() })
      // `other` has signed, but its ledger has no move yet, so the row has nothing in `seen`. When
      // the move arrives, the van must hold 3 and not 6.
      expect(await post(there, [row('A', 3)], { p_location: other.id })).toMatchObject({ moved: null })
      const goods = { distributor_id, stock_doc_id: id, part_no: 'A', reason: 'transfer' }
      // The first entry takes 3 from the van that sent, the second gives 3 to the other.
      const moves = [van, other].map(({ id: location_id }, i) => ({ ...goods, location_id, qty: i ? 3 : -3 }))
      expect((await there.client.from('rn_stock_moves').insert(moves)).error).toBe(null)
      expect([await holds(van), await holds(other)]).toEqual([{ A: 97 }, { A: 3 }])
    })

    test('what leaves after a count is missing, also where the clock of whoever signs is hours behind', async () => {
      // Two hours in the past, and so before the counts made below.
      const behind = new Date(Date.now() - 7_200_000).toISOString()
      const [load, sent] = [await paper('load', warehouse, van, 12), await paper('transfer', van, other, 3)]
      await change(puller, load, { pulled_by: puller.id })
      const line = { distributor_id, stock_doc_id: load, part_no: 'A', qty_requested: 5, qty_received: 5 }
      // The line is on the load but has no `pulled_at` yet, so its 5 pieces still lie among the 88
      // that are counted next.
      const { id: added } = await aRow(backend, 'rn_stock_doc_lines', { ...line, added_at: now() })
      await lies(warehouse, 100, 88)
      await lies(van, 100, 100)
      // Taken at its word, this time would put the fetching before the count. The 5 would then
      // pass for already missing from the 88, and the warehouse would end at 88 instead of 83.
      const fetched = { pulled_at: behind, pulled_by: puller.id }
      await puller.client.from('rn_stock_doc_lines').update(fetched).eq('id', added).throwOnError()
      await change(checker, load, { verified_by: checker.id })
      await change(rep, sent, { sent_at: behind })
      const there = await backend.login({ role: 'distributor_admin', distributor_id })
      await change(there, sent, { received_at: behind })
      const goods = { distributor_id, stock_doc_id: sent, part_no: 'A', reason: 'transfer' }
      const moves = [van, other].map(({ id: location_id }, i) => ({ ...goods, location_id, qty: i ? 3 : -3 }))
      await there.client.from('rn_stock_moves').insert(moves).throwOnError()
      // The warehouse loses 12 and 5 from 100. The van gives 3 and gets 17, which makes 114.
      expect([await holds(warehouse), await holds(van)]).toEqual([{ A: 83 }, { A: 114 }])
    })

    test('what was pulled or sent and is not wanted comes back, also where it was missed', async () => {
      const [load, sent] = [await paper('load', warehouse, van, 12), await paper('transfer', van, other, 3)]
      await change(puller, load, { pulled_by: puller.id })
      await change(rep, load, { discard_requested_by: rep.id })
      await change(rep, sent, { sent_at: now() })
      // Both counts are made while the goods are away, so each is short by just what is on its
      // way.
      await lies(warehouse, 100, 88)
      await lies(van, 100, 97)
      // A delete that isn't permitted can come back without an error and without rows. The one row
      // returned proves that the load is gone.
      expect((await puller.client.from('rn_stock_docs').delete().eq('id', load).select('id')).data).toHaveLength(1)
      await change(rep, sent, { status: 'void' })
      // Had the counts written the goods off for good, the places would stay at 88 and 97.
      expect([await holds(warehouse), await holds(van)]).toEqual([{ A: 100 }, { A: 100 }])
      const again = await paper('transfer', van, other, 3)
      await change(rep, again, { sent_at: now() })
      await lies(van, 100, 97)
      await change(rep, again, { status: 'void' })
      expect(await holds(van)).toEqual({ A: 100 })
    })

    test('a machine left on the day that is written down, and one that never left is back as of then', async () => {
      const store = await aStore(backend, territory)
      const { id: product_id } = await aRow(backend, 'rn_products', { distributor_id, part_no: 'A', kind: 'equipment' })
      // `en-CA` writes a date as YYYY-MM-DD. The day is taken in Denver time, as the UTC date is
      // already the next one there in the evening.
      const day = (ago: number) =>
        new Date(Date.now() - ago * 86_400_000).toLocaleDateString('en-CA', { timeZone: 'America/Denver' })
      const place = async (placed_on: string) => {
        const machine = { id: randomUUID(), part_no: 'A', product_id, placed_on, ownership: 'loaned' }
        const given = { p_account: store.id, p_machines: [machine], p_from: van.id }
        expect(await call(rep, 'rn_equipment_place', given)).toHaveProperty('machines')
        return machine.id
      }
      // The machine is already gone when the van is counted, and is entered afterwards with a day
      // before the count. The van stays at 99; taking it off again would give 98.
      await lies(van, 100, 99)
      await place(day(2))
      expect(await holds(van)).toEqual({ A: 99 })
      // Placed today, this one lowers the stock to 98, but the next count finds 99 because the
      // machine is still aboard. Deleting the placement must not add it a second time and make
      // 100.
      const never = await place(day(0))
      await lies(van, 98, 99)
      expect(await call(rep, 'rn_equipment_delete', { p_account: store.id, p_machine: never })).toHaveProperty('stock')
      expect(await holds(van)).toEqual({ A: 99 })
    })

    test('a sale without signal that lands later, and one that is cleared as a test', async () => {
      const store = await aStore(backend, territory)
      const sold = async (signed_at: string) => {
        const ink = { signature: 'data:image/png;base64,', signed_at }
        const { id } = await aDocument(backend, store, { status: 'draft', ...ink })
        // The invoice spells the part `a` while the stock is kept under `A`, so the sale and the
        // count meet under two spellings.
        await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: id, part_no: 'a', qty: 8 })
        return id as string
      }
      const issue = async (id: string) =>
        expect(
          (await rep.client.from('rn_invoices').update({ status: 'issued' }).eq('id', id).select('id')).error,
        ).toBe(null)
      // Signed before the count and issued after it, as when a device had no signal.
      const early = await sold(now())
      await lies(van, 100, 92)
      await issue(early)
      // The count took 8 off `A`. Once the sale turns up to explain them, `A` goes back to 100 and
      // the sale stands as -8, so the sum is still the 92 that were counted.
      expect(await holds(van)).toEqual({ A: 100, a: -8 })
      // Signed after the count, so its 8 were still there when the van was counted and come off in
      // addition: 100 - 16 = 84.
      await issue(await sold(now()))
      expect(await holds(van)).toEqual({ A: 100, a: -16 })
      // This count finds just what the stock says.
      await lies(van, 84, 84)
      const admin = await backend.login({ role: 'distributor_admin', distributor_id })
      // With the early sale cleared, its 8 pieces are unexplained again and return to the count as
      // missing. The sum stays 92 - 8 = 84.
      expect(await call(admin, 'rn_purge_documents', { p_ids: [early] })).toBe(1)
      expect(await holds(van)).toEqual({ A: 92, a: -8 })
      const missed = `select qty::float from rn_stock_moves where location_id = $1 and reason = 'count' order by occurred_at`
      expect(await backend.sql(missed, [van.id])).toEqual([{ qty: -8 }, { qty: 0 }])
    })
  })

  test('a device that writes its count row by row leaves what it has counted, or hears why not', async () => {
    // Writes the document and then the move through the tables, without the function. The message
    // of the move is returned, or undefined if it was taken.
    const count = async (by: Login, counted: number, expected: number) => {
      const doc = { id: randomUUID(), distributor_id, location_id: van.id, kind: 'count', status: 'posted' }
      await by.client.from('rn_stock_docs').insert(doc)
      const rows = { distributor_id, location_id: van.id, part_no: 'A', reason: 'count', stock_doc_id: doc.id }
      return (await by.client.from('rn_stock_moves').insert({ ...rows, qty: counted - expected, counted, expected }))
        .error?.message
    }
    await move('A', 170)
    for (let turn = 0; turn < 10; turn++) {
      const from = 170 - turn
      // Both expect the same stock and find one piece less. In the first turn the van must go from
      // 170 to 169; 168 would mean that both were posted.
      const answers = await together(
        () => count(rep, from - 1, from),
        () => count(mate, from - 1, from),
        turn,
      )
      expect(answers.filter(Boolean)).toEqual([
        'Stock has moved since this count was begun: A. Empty those boxes, post the rest, and count them again.',
      ])
      expect(await holds(van)).toEqual({ A: from - 1 })
    }
  })
})

describe('a transfer', () => {
  let other: Row
  let there: Login
  let friend: Login
  beforeEach(async () => {
    const home = await aTerritory(backend, distributor_id, { name: '14' })
    other = await aVan(backend, home)
    const login = () => backend.login({ role: 'fieldhand', distributor_id, territory_id: home.id })
    ;[there, friend] = [await login(), await login()]
    // 1000 of A is enough for the many transfers in the loops below, and the 4 of B are few enough
    // to ask for too many.
    for (const [part_no, qty] of [
      ['A', 1000],
      ['B', 4],
    ])
      await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no, qty, reason: 'count' })
  })

  // The lines keep the order of the object's keys. A test that sends again passes the same `p_id`;
  // without one, each call is a new transfer.
  const send = (by: Login, lines: Row, p_id: string = randomUUID()) =>
    call(by, 'rn_transfer_send', {
      p_id,
      p_from: van.id,
      p_to: other.id,
      p_day: '2026-10-13',
      p_lines: Object.entries(lines).map(([part_no, counted]) => ({ part_no, counted })),
    })
  const sent = async (lines: Row): Promise<string> => (await send(rep, lines)).doc.id
  const act = (by: Login, name: 'sign' | 'decline', p_id: string) => call(by, `rn_transfer_${name}`, { p_id })
  const stands = async (id: string) =>
    (await backend.sql('select status, received_by from rn_stock_docs where id = $1', [id]))[0]

  test('goes out as a whole, and moves both vans once, however often it is sent and signed', async () => {
    const id = randomUUID()
    // B is named before A and comes back in that order. The note adds up both lines: 4 + 0.5 = 4.5
    // units.
    const out = await send(rep, { B: 4, A: 0.5 }, id)
    expect(out).toMatchObject({
      doc: { status: 'draft', sent_by: rep.id, received_at: null, notes: '2 lines, 4.5 units to 14' },
      lines: [
        { part_no: 'B', qty_requested: 4 },
        { part_no: 'A', qty_requested: 0.5 },
      ],
      to: '14',
      receiver: null,
    })
    // The answer was lost, and the sheet was changed before it was sent again. The transfer stays as it was.
    expect(await send(rep, { A: 7 }, id)).toEqual(out)
    expect(await act(rep, 'sign', id)).toBe('Only the van it goes to can sign for it.')
    const signed = await act(there, 'sign', id)
    expect(signed).toMatchObject({
      doc: { status: 'posted', received_by: there.id },
      hand: [{ on_hand: 0.5 }, { on_hand: 4 }],
    })
    expect(await act(there, 'sign', id)).toEqual(signed)
    // Declining comes too late here. The sender gets the signed document back, and nothing is
    // undone.
    expect((await act(rep, 'decline', id)).doc).toEqual(signed.doc)
    expect([await holds(van), await holds(other)]).toEqual([
      { A: 999.5, B: 0 },
      { A: 0.5, B: 4 },
    ])
  })

  test('takes no more than the van holds by now, and none that is not theirs', async () => {
    const hand = [
      { part_no: 'A', on_hand: 1000 },
      { part_no: 'B', on_hand: 4 },
    ]
    // One B too many holds up the whole transfer. The answer has the stock in place of a document,
    // and the single A isn't sent either.
    expect(await send(rep, { A: 1, B: 5 })).toMatchObject({ hand })
    expect(await send(rep, {})).toBe('Nothing is marked to go.')
    expect(await send(rep, { A: -1 })).toBe('Nothing is marked to go.')
    // `there` has no say over this van, and is shown an empty stock and not what the van holds.
    expect(await send(there, { A: 1 })).toHaveProperty('hand', [])
    expect(await backend.sql(`select from rn_stock_docs where location_id = $1`, [van.id])).toEqual([])
    const stranger = await backend.login({ role: 'fieldhand', distributor_id: (await aDistributor(backend)).id })
    const id = await sent({ A: 1 })
    for (const name of ['sign', 'decline'] as const) expect(await act(stranger, name, id)).toBe(null)
    expect(await stands(id)).toEqual({ status: 'draft', received_by: null })
  })

  test('waits for whoever is counting the van, and takes no more than they find', async () => {
    // The arguments for a count that finds 1 of B where the sheet showed 4. They are given by
    // position, so the lines go in as JSON text.
    const sheet = [randomUUID(), van.id, JSON.stringify([{ part_no: 'B', counted: 1, seen: { B: 4 } }])]
    // The transfer of 4 is sent while the count isn't committed. An answer with 1 on hand shows
    // that it was measured after the count; read before, the stock of 4 would have let it go.
    const out = await whileUncommitted(backend, mate, 'select rn_count_post($1, $2, $3)', sheet, () =>
      send(rep, { B: 4 }),
    )
    expect(out).toEqual({ hand: [expect.anything(), expect.objectContaining({ part_no: 'B', on_hand: 1 })] })
  })

  test('what another device has signed and not finished is finished', async () => {
    const id = await sent({ A: 3 })
    // The other device has signed and written both moves, but the status is still a draft.
    await there.client.from('rn_stock_docs').update({ received_at: '2026-10-13' }).eq('id', id).throwOnError()
    const goods = { distributor_id, stock_doc_id: id, part_no: 'A', reason: 'transfer' }
    const moves = [van, other].map(({ id: location_id }, i) => ({ ...goods, location_id, qty: i ? 3 : -3 }))
    await there.client.from('rn_stock_moves').insert(moves).throwOnError()
    // `friend` finishes it, yet `received_by` remains `there`, who signed first. The van holds 3,
    // so the moves weren't written again.
    expect((await act(friend, 'sign', id)).doc).toMatchObject({ status: 'posted', received_by: there.id })
    expect(await holds(other)).toEqual({ A: 3 })
  })

  test('two people sign for it, one declines it, and one counts, each at the same instant', async () => {
    // What `other` must hold, carried through the turns and raised by one for each transfer that
    // was really signed.
    let aboard = 0
    for (let turn = 0; turn < 20; turn++) {
      const signed = await sent({ A: 1 })
      const answers = await together(
        () => act(there, 'sign', signed),
        () => act(friend, 'sign', signed),
        turn,
      )
      expect(answers[0].doc).toEqual(answers[1].doc)
      aboard += 1

      const unwanted = await sent({ A: 1 })
      const [one, two] = await together(
        () => act(there, 'sign', unwanted),
        () => act(rep, 'decline', unwanted),
        turn,
      )
      // Whoever is second gets the document as the first one left it, so both answers must be the
      // same, signed or declined.
      expect([one.doc, two.doc]).toEqual([one.doc, one.doc])
      if (one.doc.status === 'posted') aboard += 1
      expect(await holds(other)).toEqual({ A: aboard })

      // A transfer is signed while its van is counted. The count doesn't have that piece yet, and must not take it off the van.
      const counted = await sent({ A: 1 })
      // The count shows and finds `aboard`, without the piece being signed for at that moment.
      const [, count] = await together(
        () => act(there, 'sign', counted),
        () =>
          call(friend, 'rn_count_post', {
            p_id: randomUUID(),
            p_location: other.id,
            p_lines: [{ part_no: 'A', counted: aboard, seen: { A: aboard } }],
          }),
        turn,
      )
      aboard += 1
      // If the signature came first, the count is stopped and told of one piece. If the count came
      // first, `moved` is null and the piece is added after it. Both ways end at the same stock.
      expect([count.moved, await holds(other)]).toEqual([count.moved && [{ part_no: 'A', by: 1 }], { A: aboard }])
    }
    // Every piece that left the van is on the other one; declined transfers have cost nothing.
    expect(await holds(van)).toEqual({ A: 1000 - aboard, B: 4 })
  })

  test('vans that send to each other sign at the same instant', async () => {
    await aRow(backend, 'rn_stock_moves', {
      distributor_id,
      location_id: other.id,
      part_no: 'A',
      qty: 50,
      reason: 'count',
    })
    for (let turn = 0; turn < 20; turn++) {
      // Two pieces go each way, so a turn leaves both balances as they were.
      const [out, back] = [await sent({ A: 2 }), randomUUID()]
      await call(there, 'rn_transfer_send', {
        p_id: back,
        p_from: other.id,
        p_to: van.id,
        p_day: null,
        p_lines: [{ part_no: 'A', counted: 2 }],
      })
      // Each signature moves stock on both vans, in opposite directions. If the two waited for
      // each other, the database would break one off, its answer would be a message without `doc`,
      // and the check below would fail.
      const answers = await together(
        () => act(there, 'sign', out),
        () => act(rep, 'sign', back),
        turn,
      )
      expect(answers.map(({ doc }) => doc.status as string)).toEqual(['posted', 'posted'])
    }
    expect([await holds(van), await holds(other)]).toEqual([{ A: 1000, B: 4 }, { A: 50 }])
  })
})

test('a receipt stands once, as it was written first', async () => {
  const given = { p_id: randomUUID(), p_location: warehouse.id }
  const lines = (qty: number) => [
    { part_no: 'A', qty },
    { part_no: 'B', qty: 0.5 },
  ]
  // `given` is read at the time of the call, so the new `p_id` set further down applies to the
  // posts after it.
  const post = (by: Login, qty: number) => call(by, 'rn_receipt_post', { ...given, p_lines: lines(qty) })
  const answer = await post(puller, 12)
  expect(answer).toMatchObject({ received: { A: 12, B: 0.5 }, hand: [{ on_hand: 12 }, { on_hand: 0.5 }] })
  // The same id with 20 instead of 12: the first receipt stands and is answered again.
  expect(await post(puller, 20)).toEqual(answer)
  expect(await backend.sql('select notes from rn_stock_docs where id = $1', [given.p_id])).toEqual([
    { notes: '2 lines, 12.5 units received' },
  ])
  // Under the old id the next posts would count as repeats of the receipt above. A new one makes
  // them receipts of their own, which can be refused.
  given.p_id = randomUUID()
  expect(await post(rep, 12)).toBe('This stock location is outside your reach.')
  expect(await post(puller, -12)).toBe('This movement does not fit its document.')
  // JSON turns the number NaN into null, so this arrives as a missing quantity. The text 'NaN' in
  // the next call does arrive as such and is refused by name.
  expect(await post(puller, NaN)).not.toHaveProperty('received')
  expect(
    (await call(puller, 'rn_receipt_post', { ...given, p_lines: [{ part_no: 'A', qty: 'NaN' }] })) as unknown,
  ).toBe("Quantity can't be right: NaN. Check it.")
  // None of the refused posts has left a move behind.
  expect(await holds(warehouse)).toEqual({ A: 12, B: 0.5 })
})
