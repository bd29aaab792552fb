// A save of a call also rewrites the call's paper, as far as that can still change. For all other paper it answers what differs from the order.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { aShelf, someGoods } from '../pages/route.ts'
import { aShop, ask, now, press, raise, type Press, type Shop } from './acts.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDocument, aGrant, aRow, whileUncommitted, type Row } from './make.ts'

let backend: TestBackend
/**
 * A new shop for each test. The helpers below read it when they are called, so they work on the
 * shop of the running test.
 */
let at: Shop

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
})

/**
 * Quantities by part number. A negative quantity is a credit, and a part that is left out is not
 * ordered.
 */
type Order = Record<string, number>

/** A call whose paper is raised, and what its next save sends. */
async function called(order: Order): Promise<Press> {
  // The press is returned because later saves build on it: it holds the visit's id, the documents
  // and the state that was last seen.
  const first = press(at, at.rep, order)
  expect((await raise(at.rep, first)).refused).toBeUndefined()
  return first
}

/** Saves a call as pages do it: if somebody else has saved another state, the sheet is merged into that and sent once more. */
async function save(before: Press, order: Order, by: Login = at.rep, change?: (line: Row) => void): Promise<Row> {
  // Builds the new sheet on top of the earlier press, so it belongs to the same visit and knows
  // which state it started from.
  const asked = press(at, by, order, before)
  const { visit, lines, seen, gone } = asked.p_save!
  // The lines are changed in place before the first send, so a repeated send carries the same
  // changes.
  lines.forEach((line: Row) => change?.(line))
  const send = (p_seen: string) => ask(by, 'rn_visit_save', { p_visit: visit, p_lines: lines, p_seen, p_gone: gone })
  let answer = await send(seen)
  // An answer with newer means that the save was not taken because another state is stored. Each
  // round sends the same lines again, now naming the state that was just answered.
  while (answer.newer) {
    const since = answer.visit.updated_at
    // The new time has to be later than the stored one even if this clock is behind. With a stored
    // time of 12:00:00.500 and a clock at 12:00:00.200 it becomes 12:00:00.501.
    visit.updated_at = new Date(Math.max(Date.now(), Date.parse(since) + 1)).toISOString()
    answer = await send(since)
  }
  // The caller's press now holds this save, so a test can save the same call several times in a
  // row, each building on the one before.
  Object.assign(before, { p_save: asked.p_save })
  return answer
}

/** Each document that is not void, oldest first: its lines with what they bill a piece. */
const paper = async ({ p_visit }: Press): Promise<string[]> =>
  (
    await backend.sql(
      `select i.kind || coalesce(' ' || i.product_kind, '') || ' ' || coalesce((select string_agg(concat_ws(' ', l.part_no, trim_scale(l.qty),
         '$' || (l.unit_price + coalesce(l.unit_incentive, 0)), l.note), ', ' order by l.sort) from rn_invoice_lines l where l.invoice_id = i.id), '–') as words
       from rn_invoices i where visit_id = $1 and status <> 'void' order by created_at`,
      [p_visit],
    )
  ).map(({ words }) => words)

/** Changes the call's documents of a kind past all guards. */
const become = ({ p_visit }: Press, kind: string, values: Row) => {
  // Placeholders start at $3 because $1 and $2 are the visit and the kind. For status and
  // ordered_at this gives "status = $3, ordered_at = $4", and the values follow in the same order
  // as the names.
  const changes = Object.keys(values).map((name, i) => `${name} = $${i + 3}`)
  return backend.sql(`update rn_invoices set ${changes.join(', ')} where visit_id = $1 and kind = $2`, [
    p_visit,
    kind,
    ...Object.values(values),
  ])
}
/**
 * Gives ink without a status, so a document can be signed while its status says something else.
 * Tests that need the status add it themselves.
 */
const signed = () => ({ signature: 'data:image/png;base64,AAAA', signed_at: now() })

/** What a save answered about the call's paper, in words and by the kind of document. Empty entries are left out. */
const told = ({ followed }: Row) => ({
  ...Object.fromEntries(
    followed.docs.flatMap(({ kind, changes, prices, says }: Row) => {
      // A null on the left means that the part came onto the document, a null on the right that it
      // went. The field now is renamed because the imported function has that name.
      const words = [
        ...(changes ?? []).map(({ part_no, was, now: is }: Row) => `${part_no} ${was} → ${is}`),
        ...(prices ?? []).map(({ part_no, was, now: is }: Row) => `${part_no} $${was}, now $${is}`),
        ...says.map(({ part_no, qty }: Row) => `${part_no} still ${qty}`),
      ]
      // A document without words gives no entry, so an empty object means that nothing was told.
      // If two documents of one kind have words, the later entry replaces the earlier one.
      return words.length ? [[kind, words.join('; ')]] : []
    }),
  ),
  ...(followed.missing.length && { missing: followed.missing }),
  ...(followed.several.length && { several: followed.several }),
})

test('paper that is still the rep’s takes over quantities, notes and what came or went; sent again it changes nothing', async () => {
  const call = await called({ '002310': 6, '77A': 3, '500': 12 })
  // The invoice for part 500 was pulled by the rep who saves. That doesn't fix it, whereas a pull
  // by somebody else would.
  await become(call, 'oem', { status: 'ordered', ordered_at: now(), pulled_by: at.rep.id })
  // Covers each kind of change at once: 002310 is raised from 6 to 9, NEW comes, 77A is left out
  // and goes, and 500 doubles on the other document.
  const order = { '002310': 9, NEW: 1, '500': 24 }
  const answer = await save(call, order, at.rep, line => {
    if (line.part_no === '002310') line.note = 'rear door'
  })
  expect(told(answer)).toEqual({ product: '002310 6 → 9; NEW null → 1; 77A 3 → null', oem: '500 12 → 24' })
  // NEW has no price, so its text ends after the quantity: adding null to the dollar sign gives
  // null, and concat_ws leaves nulls out.
  const after = ['product 002310 9 $21.25 rear door, NEW 1', 'oem 500 24']
  expect(await paper(call)).toEqual(after)
  const { visit, lines, seen, gone } = call.p_save!
  // The very same request once more, with the same p_seen, as after a lost answer. It must not be
  // taken for a conflict, so newer is null, and nothing is told a second time.
  const again = await ask(at.rep, 'rn_visit_save', { p_visit: visit, p_lines: lines, p_seen: seen, p_gone: gone })
  expect([again.newer, told(again)]).toEqual([null, {}])
  expect(await paper(call)).toEqual(after)
})

test('of calls that become one the paper takes over what came along; one with paper of its own goes nowhere', async () => {
  const call = await called({ '002310': 2 })
  // The three calls overlap on purpose: 002310 is on the kept call and on newer, 77A is on newer
  // and older, and 500 is on older alone.
  const [newer, older] = [press(at, at.rep, { '002310': 9, '77A': 3 }), press(at, at.rep, { '77A': 5, '500': 12 })]
  for (const [other, notes] of [
    [newer, 'rear door'],
    [older, ' ask for Sue '],
  ] as const) {
    Object.assign(other.p_save!.visit, { notes })
    // Raised without documents, these two calls exist with their lines but have no paper that
    // could stand in the way of a merge.
    await raise(at.rep, { ...other, p_docs: [] })
  }
  const others = [newer.p_visit, older.p_visit]
  const merge = () => ask(at.mate, 'rn_visit_merge', { p_kept: call.p_visit, p_others: others })
  // One document on one of the others is enough to refuse the whole merge. Once it is void it no
  // longer counts.
  const document = await aDocument(backend, at.store, { visit_id: older.p_visit })
  expect((await merge()).message).toBe('A document was raised on one of them meanwhile.')
  await backend.sql(`update rn_invoices set status = 'void' where id = $1`, [document.id])

  const merged = await merge()
  // Of the four lines two move, 77A with 3 and 500 with 12. Two are dropped: 002310 with 9,
  // because the kept call has 2, and 77A with 5, because newer comes first. No document for 500
  // exists, so it is reported as missing.
  expect([merged.moved, merged.dropped, told(merged)]).toEqual([
    2,
    2,
    { product: '77A null → 3', missing: ['12 × 500'] },
  ])
  expect(merged.visit.notes).toBe('rear door\nask for Sue')
  // A repeated merge finds nothing left to move and answers with the visit alone, without
  // followed. That is why told isn't used here.
  expect(await merge()).toEqual({ visit: merged.visit })
  expect(await paper(call)).toEqual(['product 002310 2 $21.25, 77A 3'])
  // One visit is left at the store, and it keeps the ids of those that went into it.
  expect(await backend.sql('select id, notes, merged from rn_visits where account_id = $1', [at.store.id])).toEqual([
    { id: call.p_visit, notes: 'rear door\nask for Sue', merged: others },
  ])
})

test('what a pick was short of stays short until the order is another one', async () => {
  const call = await called({ '002310': 6 })
  // The state after a pick: 6 were asked for and 4 were found, so the line bills 4.
  await backend.sql(
    `update rn_invoice_lines set qty = 4, qty_asked = 6, short_note = 'none left' where account_id = $1`,
    [at.store.id],
  )
  // The order still says 6, which is what the pick was asked for. Comparing it with the 4 on the
  // line would raise the quantity again and bill goods that weren't there.
  expect(told(await save(call, { '002310': 6 }))).toEqual({})
  expect(await paper(call)).toEqual(['product 002310 4 $21.25'])
  // With 7 the order differs from the 6 asked for, so the line follows it, from the 4 it stands
  // at.
  expect(told(await save(call, { '002310': 7 }))).toEqual({ product: '002310 4 → 7' })
})

// Each row gives what happens to the paper, the order saved afterwards and what is told. The call
// starts with 6 of 002310 and 12 of 500. A fixed invoice leaves 9 − 6 = 3 missing, a void one
// bills nothing and leaves all 9, and a credit of 2 is told as a plain 2.
test.each<[string, (call: Press) => unknown, Order, Row]>([
  ['signed', call => become(call, 'product', signed()), { '002310': 9, '500': 12 }, { missing: ['3 × 002310'] }],
  [
    'signed for what is ordered no more',
    call => become(call, 'product', signed()),
    { '500': 12 },
    { product: '002310 still 6' },
  ],
  [
    'pulled by somebody else',
    call => become(call, 'product', { status: 'ordered', ordered_at: now(), pulled_by: at.mate.id }),
    { '002310': 9, '500': 24 },
    { missing: ['3 × 002310'], oem: '500 12 → 24' },
  ],
  [
    'void',
    call => become(call, 'product', { status: 'void' }),
    { '002310': 9, '500': 12 },
    { missing: ['9 × 002310'] },
  ],
  [
    'signed, and more was ordered',
    call => become(call, 'product', signed()),
    { '002310': 6, NEW: 1, '77A': -2, '500': 12 },
    { missing: ['1 × NEW', '2 × 77A'] },
  ],
  [
    'one of two that are open',
    ({ p_visit }) => aDocument(backend, at.store, { visit_id: p_visit }),
    { '002310': 9, '500': 24 },
    { several: ['product'], oem: '500 12 → 24' },
  ],
])('an invoice that is %s stays as it is, and whoever saves is told', async (_, meanwhile, order, words) => {
  const call = await called({ '002310': 6, '500': 12 })
  await meanwhile(call)
  // Taken after the change and before the save, so a difference can come from the save alone.
  const before = await paper(call)
  expect(told(await save(call, order))).toEqual(words)
  // Only the product invoices are compared, since the one for part 500 is open in several cases
  // and does follow the order.
  expect((await paper(call)).filter(doc => doc.startsWith('product'))).toEqual(
    before.filter(doc => doc.startsWith('product')),
  )
})

test('beside paper that is fixed a new invoice takes over what is changed, and bills nothing twice', async () => {
  const call = await called({ '002310': 6 })
  await become(call, 'product', signed())
  const next = press(at, at.rep, { '002310': 6, NEW: 3 }, call)
  // Naming the existing invoice in p_beside says that the sender knows of it and wants another one
  // next to it.
  next.p_beside = [call.p_docs[0]!.head.id]
  await raise(at.rep, next)
  const first = 'product 002310 6 $21.25'
  // The signed invoice already bills the 6, so the new one gets NEW alone.
  expect(await paper(next)).toEqual([first, 'product NEW 3 $21.25'])
  expect(told(await save(next, { '002310': 6, NEW: 4 }))).toEqual({ product: 'NEW 3 → 4' })
  // The order is now 8 and 6 are signed for, so the open invoice takes the other 2. It had no line
  // for this part, hence the null.
  expect(told(await save(next, { '002310': 8, NEW: 4 }))).toEqual({ product: '002310 null → 2' })
  expect(await paper(next)).toEqual([first, 'product NEW 4 $21.25, 002310 2'])
  // The order of 5 is covered by the 6 that are signed for. Nothing is left for the open invoice
  // to bill, and its line goes.
  expect(told(await save(next, { '002310': 5, NEW: 4 }))).toEqual({ product: '002310 2 → null' })
})

test('a second set that was made by consent goes with the first one once nothing is ordered', async () => {
  const call = await called({ '002310': 6, '500': 12 })
  const next = press(at, at.rep, { '002310': 6, '500': 12 }, call)
  // All documents are named, and the order is fully billed already, so the new set bills the whole
  // order once more.
  next.p_beside = call.p_docs.map(({ head }) => head.id)
  await raise(at.rep, next)
  const invoice = 'product 002310 6 $21.25'
  expect(await paper(call)).toEqual([invoice, 'oem 500 12', invoice, 'oem 500 12'])
  // With 002310 no longer ordered, both product invoices are left without a line and go. Part 500
  // rises to 24 on the older document, while the newer one keeps its 12.
  const { gone } = (await save(next, { '500': 24 })).followed
  expect(gone.map(({ kind }: Row) => kind)).toEqual(['product', 'product'])
  expect(await paper(call)).toEqual(['oem 500 24', 'oem 500 12'])
})

test('paper that was signed without signal says what was signed for, and its sender is told where the call says something else', async () => {
  const call = press(at, at.rep, { '002310': 6, '500': 12 })
  // The call reaches the server without its paper. The documents remain in the press, as on a
  // device that has yet to send them.
  await raise(at.rep, { ...call, p_docs: [] })
  // A colleague lowers the order to 2 while the held invoice still says 6.
  await save(call, { '002310': 2, '500': 12 }, at.mate)
  for (const doc of call.p_docs) doc.ink = signed()
  // Without p_save the raise brings the signed paper and leaves the order at 2. The invoice is
  // therefore reported as still billing 6, while the one for 500 agrees with the call and gives no
  // word.
  expect(told(await raise(at.rep, { ...call, p_save: null }))).toEqual({ product: '002310 still 6' })
  expect(await paper(call)).toEqual(['product 002310 6 $21.25', 'oem 500 12'])
  // Saying more than the order is not the same as billing a part twice, so no invoice may carry
  // that mark.
  const twice = 'select id from rn_invoices where visit_id = $1 and billed_twice'
  expect(await backend.sql(twice, [call.p_visit])).toEqual([])
})

test('an invoice and a credit memo that both say more than their call by now bill nothing twice', async () => {
  // The positive quantity goes on an invoice and the negative one on a credit memo, so both
  // directions are tried in one call.
  const held = press(at, at.rep, { '002310': 6, '77A': -2 })
  await raise(at.rep, { ...held, p_docs: [] })
  // The mate saves 4 and −1, so each of the held documents now says more than the call: 6 against
  // 4, and 2 against 1.
  await raise(at.mate, { ...press(at, at.mate, { '002310': 4, '77A': -1 }, held), p_docs: [] })
  const ink = { signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Lee' }
  const p_docs = held.p_docs.map(doc => ({ ...doc, ink, payment: null, submit: null }))
  const { followed } = await ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs })
  // One remark for each document, so the credit is compared by its size. A plain comparison would
  // take −2 for less than −1.
  expect(followed.docs.map(({ says }: Row) => says.length)).toEqual([1, 1])
  expect(await backend.sql('select id from rn_invoices where visit_id = $1 and billed_twice', [held.p_visit])).toEqual(
    [],
  )
})

// The pulled invoice bills 9. Ordering 12 leaves 3 for the new one. Ordering 9 leaves no rest, so
// asking for another invoice means the full 9 again. Ordering 4 is below what was pulled, and the
// new invoice bills those 4.
test.each([
  ['the rest, where more was ordered since', 12, 3],
  ['all of it once more, where nothing else is ordered', 9, 9],
  ['what is ordered now, where that is less', 4, 4],
])('a new invoice beside one that was pulled bills %s', async (_, ordered, billed) => {
  const call = await called({ '002310': 9, '500': 12 })
  await become(call, 'product', { status: 'ordered', ordered_at: now(), pulled_by: at.mate.id })
  const next = press(at, at.rep, { '002310': ordered }, call)
  next.p_beside = call.p_docs.map(({ head }) => head.id)
  const answer = await raise(at.rep, next)
  // Documents come oldest first, so the last one is the invoice that was just raised.
  expect((await paper(call)).at(-1)).toBe(`product 002310 ${billed} $21.25`)
  // The same press sent again answers with the same documents and adds none, so there are still
  // three.
  expect((await raise(at.rep, next)).docs).toEqual(answer.docs)
  expect((await paper(call)).length).toBe(3)
})

test('a line without a price takes the one on file by now; one that has moved stays as it was raised, and is told', async () => {
  const { distributor_id, store } = at
  const call = await called({ '002310': 6, '77A': 3, '500': 12 })
  // Makes 77A a line that was raised before any price was known.
  await backend.sql(
    `update rn_invoice_lines set unit_price = null, unit_incentive = null where part_no = '77A' and account_id = $1`,
    [store.id],
  )
  const { id: price_list_id } = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'West' })
  // Part 77A isn't on the store's shelf, but it is on its price list.
  const goods = at.products
    .filter(({ part_no }) => part_no !== '77A')
    .map(product => ({ part_no: product.part_no, product, incentive: 2 }))
  // Every product gets 30 on the list. Those on the shelf have an incentive of 2 on top, so 002310
  // would cost 32 now and 77A 30.
  for (const product of at.products)
    await aRow(backend, 'rn_price_list_items', {
      distributor_id,
      price_list_id,
      product_id: product.id,
      price: 30,
      effective_from: '2026-01-01',
    })
  await aShelf(backend, store, { price_list_id, goods })
  // The two lines are treated differently: 002310 has a price, so it keeps $21.25 and the new one
  // is merely told, while 77A had none and takes the 30.
  expect(told(await save(call, { '002310': 6, '77A': 3, '500': 12 }))).toEqual({
    product: '002310 $21.25, now $32; 77A $null, now $30',
  })
  expect(await paper(call)).toEqual(['product 002310 6 $21.25, 77A 3 $30.00', 'oem 500 12'])
  // Now the signed invoice has lines without a price. A price on file is no longer brought to
  // them, and the save tells nothing.
  await backend.sql(`update rn_invoice_lines set unit_price = null where account_id = $1`, [store.id])
  await become(call, 'product', signed())
  expect(told(await save(call, { '002310': 6, '77A': 3, '500': 12 }))).toEqual({})
})

test('what is thrown away follows onto the paper of its own book, at the price of the list', async () => {
  const { distributor_id, store, products } = at
  const { price_list_id } = await someGoods(backend, distributor_id, [{ part_no: 'X', price: 7 }])
  // The second product is part 77A. Its price of 8 is on the list that the store's settings name
  // below.
  await aRow(backend, 'rn_price_list_items', {
    distributor_id,
    price_list_id,
    product_id: products[1]!.id,
    price: 8,
    effective_from: '2026-01-01',
  })
  await aRow(backend, 'rn_account_settings', {
    distributor_id,
    account_id: store.id,
    price_list_id,
    internal_kind: 'writeoff',
  })
  await backend.sql(`update rn_products set kind = 'promo' where id = $1`, [products[1]!.id])
  const call = await called({ '002310': 1 })
  // An empty invoice of the promo book on the same call, which gives 77A a document to follow
  // onto.
  await aDocument(backend, store, { visit_id: call.p_visit, product_kind: 'promo' })
  // Both invoices are of the kind product, so told shows the words of the later one alone. That
  // 002310 went from 1 to 2 is seen on the paper in the next step.
  expect(told(await save(call, { '002310': 2, '77A': 5 }))).toEqual({ product: '77A null → 5' })
  expect(await paper(call)).toEqual(['product 002310 2 $21.25', 'product promo 77A 5 $8.00'])
})

test('what no van carries goes on paper once it has arrived', async () => {
  const { distributor_id, store, products, rep } = at
  await backend.sql(`update rn_products set special_order = true where id = $1`, [products[1]!.id])
  const call = await called({ '002310': 6 })
  const order = { '002310': 6, '77A': 3 }
  // A special order that hasn't arrived can't be billed yet. It isn't put on the invoice, and it
  // isn't reported as missing either.
  expect(told(await save(call, order))).toEqual({})
  const part = { distributor_id, account_id: store.id, part_no: '77A', qty: 3, requested_by: rep.id }
  // Once a fulfilled request for the part is on file, the same order saved again puts it on the
  // open invoice.
  await aRow(backend, 'rn_special_orders', { ...part, status: 'fulfilled', fulfilled_at: now() })
  expect(told(await save(call, order))).toEqual({ product: '77A null → 3' })
  // The arrived part is billed here, so it stays with this call when the order is reduced, and when the invoice is signed.
  expect(told(await save(call, { ...order, '77A': 2 }))).toEqual({ product: '77A 3 → 2' })
  await become(call, 'product', signed())
  expect(told(await save(call, { ...order, '77A': 2 }))).toEqual({})
})

test('a third of a special order, billed as it came, leaves nothing that still waits', async () => {
  const { distributor_id, store, products, rep, van } = at
  await backend.sql(`update rn_products set special_order = true where id = $1`, [products[1]!.id])
  const part = { distributor_id, account_id: store.id, part_no: '77A', qty: 0.3333, requested_by: rep.id }
  const arrived = { status: 'fulfilled', fulfilled_at: now(), van_id: van.id }
  const { id } = await aRow(backend, 'rn_special_orders', { ...part, ...arrived })
  // The quantity is read back and ordered as it is stored. Using 0.3333 directly could leave a
  // tiny difference if the column rounds.
  const { data } = await rep.client.from('rn_special_orders').select('qty').eq('id', id).single()
  const call = await called({ '77A': data!.qty })
  // The steps run one after the other, because each status change acts on the state that the step
  // before has left.
  for (const values of [signed(), { status: 'issued' }, { status: 'signed' }]) await become(call, 'product', values)
  // A remainder split off by rounding would show up here as a request without an invoice.
  const left = 'select qty::float from rn_special_orders where account_id = $1 and invoice_id is null'
  expect(await backend.sql(left, [store.id])).toEqual([])
  expect(await backend.sql('select status from rn_visits where id = $1', [call.p_visit])).toEqual([
    { status: 'complete' },
  ])
})

test('saved, raised, pulled and signed at the same moment, twenty times over: call and paper agree, or whoever acted is told', async () => {
  const { territory, distributor_id } = at
  const puller = await backend.login({ role: 'warehouse_manager', distributor_id, territory_id: territory.id })
  // The puller's role needs this capability of the distributor. It is granted once and holds for
  // all rounds.
  await aRow(backend, 'rn_role_capabilities', { distributor_id, role: 'warehouse_manager', capability: 'pull_orders' })
  for (let round = 0; round < 20; round++) {
    const call = await called({ '002310': 2, '500': 12 })
    const [
      {
        head: { id },
      },
    ] = call.p_docs as [Press['p_docs'][0]]
    // Reads the invoice as a person would see it before acting. The mark and the lines stand for
    // that view, and the signing or the pull sends them back.
    const { data: shown } = await at.rep.client.rpc('rn_paper', { p_id: id }, { get: true })
    const seen = shown.lines.map(({ id: line, part_no, qty }: Row) => ({ id: line, part_no, qty }))
    const sign = () =>
      ask(at.mate, 'rn_sign', {
        p_docs: [{ id, mark: shown.mark }],
        p_ink: { ink_id: randomUUID(), ...signed(), received_by: 'Pat' },
      })
    // An update that is turned down reaches no row. It is then answered in the same form as a
    // signing that came too late, so both can be checked alike.
    const pull = async () => {
      const { data } = await puller.client
        .from('rn_invoices')
        .update({ pulled_by: puller.id, pulled_lines: seen })
        .eq('id', id)
        .select('id')
      return { moved: data?.length ? [] : [id] }
    }
    // Odd rounds pull and even rounds sign, ten of each. A pull needs an invoice that has been
    // ordered, so that status is set first.
    const isPull = round % 2 === 1
    if (isPull) await become(call, 'product', { status: 'ordered', ordered_at: now() })
    // A third party sends the same documents again without a save. This must neither add paper nor
    // undo what the others do.
    const again = { ...press(at, at.mate, { '002310': 2, '500': 12 }, call), p_save: null }
    const [saved, other] = await Promise.all([
      save(call, { '002310': 5, '500': 12 }),
      isPull ? pull() : sign(),
      raise(at.mate, again),
    ])
    const [line] = await backend.sql('select qty::float from rn_invoice_lines where invoice_id = $1', [id])
    // The signature (or the pull) and the save both depend on the invoice's lines. One of them was first, and the other one is told so.
    expect([line!.qty, told(saved), other.moved]).toEqual(
      other.moved.length ? [5, { product: '002310 2 → 5' }, [id]] : [2, { missing: ['3 × 002310'] }, []],
    )
  }
})

test('a call is complete once all that it orders is billed, lost or asked for', async () => {
  const { distributor_id, store, products, rep } = at
  await backend.sql(`update rn_products set special_order = true where id = $1`, [products[1]!.id])
  const call = await called({ '002310': 2 })
  const status = async () =>
    (await backend.sql('select status from rn_visits where id = $1', [call.p_visit]))[0]!.status
  // Ink and status are set together here, and the 2 that were ordered are billed, so the call is
  // complete.
  await become(call, 'product', { ...signed(), status: 'signed' })
  expect(await status()).toBe('complete')
  const order = { '002310': 5, '77A': 3 }
  const answer = await save(call, order)
  // New orders open the call again. Of the 5 ordered 2 are signed for, so 3 are missing. The
  // special part is listed apart, as it has to be requested and not billed.
  expect([answer.visit.status, told(answer), answer.followed.unasked]).toEqual([
    'open',
    { missing: ['3 × 002310'] },
    ['3 × 77A'],
  ])

  const next = press(at, rep, order, call)
  const request = { id: randomUUID(), distributor_id, account_id: store.id, part_no: '77A', qty: 3 }
  // The request carries the visit's id, and that ties it to what this call still has to ask for.
  next.p_requests = [{ ...request, visit_id: call.p_visit, requested_by: rep.id }]
  const raised = await raise(rep, next)
  expect([raised.requests, await paper(call)]).toEqual([
    [{ part_no: '77A', said: 'requested' }],
    ['product 002310 2 $21.25', 'product 002310 3 $21.25'],
  ])
  // This signs both product invoices, as the update goes by kind. Now 2 + 3 are billed and the 3
  // of 77A are requested, so nothing is open.
  await become(call, 'product', { ...signed(), status: 'signed' })
  expect(await status()).toBe('complete')
  // The part has arrived, and goes with the next call. If its request is deleted, this call has to ask for the part again.
  await backend.sql('update rn_special_orders set approved_at = now(), fulfilled_at = now() where id = $1', [
    request.id,
  ])
  expect(await status()).toBe('complete')
  await backend.sql('delete from rn_special_orders where id = $1', [request.id])
  expect(await status()).toBe('open')
  // The last save was made through next. Without its state, call would build on the older sheet.
  Object.assign(call, { p_save: next.p_save })
  // The part is no longer ordered, so its deleted request isn't missed and the call is complete
  // again.
  expect((await save(call, { '002310': 5 })).visit.status).toBe('complete')
})

test('what is ordered beyond a request that nobody has decided joins it, once', async () => {
  const { distributor_id, store, products, rep } = at
  await backend.sql(`update rn_products set special_order = true where id = $1`, [products[1]!.id])
  const call = press(at, rep, { '77A': 2 })
  // Each call of this function makes a new id, so whether two sends are the same request depends
  // on using the same press again.
  const asks = (qty: number) => [
    {
      id: randomUUID(),
      distributor_id,
      account_id: store.id,
      part_no: '77A',
      qty,
      visit_id: call.p_visit,
      requested_by: rep.id,
    },
  ]
  await raise(rep, { ...call, p_docs: [], p_requests: asks(2) })
  // The request is for the 6 beyond the 2 already asked for, not for all 8. The press is built
  // once, so both sends below carry one id, and the second is recognised as a repeat.
  const more = { ...press(at, rep, { '77A': 8 }, call), p_docs: [], p_requests: asks(6) }
  for (const said of ['requested', 'already requested'])
    expect((await raise(rep, more)).requests).toEqual([{ part_no: '77A', said }])
  const stand = () =>
    backend.sql('select qty::int, status from rn_special_orders where visit_id = $1 order by qty desc', [call.p_visit])
  // The 6 were added to the open request, once: 2 + 6 = 8 in a single row. Counting the repeat as
  // well would give 14.
  expect(await stand()).toEqual([{ qty: 8, status: 'requested' }])

  // An admin approves the request at this very moment.
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
  // The raise runs while the approval is not yet committed, so it can meet a request that still
  // looks undecided.
  await whileUncommitted(
    backend,
    admin,
    'update rn_special_orders set approved_at = now() where visit_id = $1',
    [call.p_visit],
    () => raise(rep, { ...press(at, rep, { '77A': 9 }, more), p_docs: [], p_requests: asks(1) }),
  )
  // The approved quantity stays at 8, since the approval was given for that. The extra piece
  // becomes a request of its own.
  expect(await stand()).toEqual([
    { qty: 8, status: 'approved' },
    { qty: 1, status: 'requested' },
  ])
})

test('whoever bought something did not leave without a sale', async () => {
  const call = await called({ '002310': 2 })
  await become(call, 'product', { ...signed(), status: 'signed' })
  const { visit, lines, seen, gone } = press(at, at.rep, { '002310': 0 }, call).p_save!
  // The sheet claims that nothing was sold, although an invoice for 2 has been signed on this
  // call.
  Object.assign(visit, { status: 'complete', outcome: 'no_sale', outcome_reason: 'Store closed' })
  const answer = await ask(at.rep, 'rn_visit_save', { p_visit: visit, p_lines: lines, p_seen: seen, p_gone: gone })
  // The save itself goes through, but the claim and its reason are dropped. The invoice is
  // reported as still billing 2 against an order of none.
  expect([answer.visit.outcome, answer.visit.outcome_reason]).toEqual([null, null])
  expect(told(answer)).toEqual({ product: '002310 still 2' })
})

// A credit counts as much as a sale here: with 2 or −2 on the sheet and no paper yet, the claimed
// outcome is dropped and the call stays open.
test.each([2, -2])('a stop without a sale on which %i are ordered stays open for its paper', async ordered => {
  const { visit, lines, seen, gone } = press(at, at.rep, { '002310': ordered }).p_save!
  Object.assign(visit, { status: 'complete', outcome: 'no_sale', outcome_reason: 'Store closed' })
  const answer = await ask(at.rep, 'rn_visit_save', { p_visit: visit, p_lines: lines, p_seen: seen, p_gone: gone })
  expect([answer.visit.outcome, answer.visit.status]).toEqual([null, 'open'])
})
