// What a store signs for without signal stands as it was signed, whatever has become of its paper, and so does the money of others.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { inkOf } from '../ink.ts'
import { aShop, ask, now, press, raise, type Press, type Shop } from './acts.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aGrant, aRow, aStore, aTerritory, type Row } from './make.ts'

let backend: TestBackend
let at: Shop
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
})

const inkBy = (received_by: string) => ({
  ink_id: randomUUID(),
  signature: inkOf(received_by.length),
  signed_at: now(),
  received_by,
})
const paid = (amount: number, reference: string | null = null, method = 'check') => ({
  id: randomUUID(),
  method,
  amount,
  reference,
  received_on: '2026-10-14',
  week_ending: '2026-10-16',
})
const handover = (by = at.rep) => ({
  delivered_at: now(),
  delivered_by: by.id,
  doc_date: '2026-10-14',
  week_ending: '2026-10-16',
})

/** Each document of the store in words: status, lines, who signed, and what was paid. */
const papers = async () =>
  (
    await backend.sql(
      `select concat_ws(' ', i.status, (select string_agg(trim_scale(qty) || '×' || part_no, ',' order by sort) from rn_invoice_lines where invoice_id = i.id),
         case when signed_at is not null then received_by end,
         (select string_agg(concat_ws(' ', trim_scale(amount), method, reference), ', ' order by created_at) from rn_payments where invoice_id = i.id),
         case when billed_twice then 'twice' end) as said
       from rn_invoices i where account_id = $1 order by created_at`,
      [at.store.id],
    )
  ).map(({ said }) => said)

const land = (held: Press, more: Row = {}) =>
  ask(at.rep, 'rn_paper_land', {
    p_visit: held.p_visit,
    p_docs: held.p_docs.map(doc => ({ ...doc, ink: null, payment: null, submit: null, ...more })),
  })

/** An invoice for two pieces, made without signal. It has landed, but the answer was lost, so the device doesn't know. */
async function unheard(): Promise<Press> {
  const held = press(at, at.rep, { '002310': 2 })
  await raise(at.rep, { ...held, p_docs: [] })
  await land(held)
  expect(await papers()).toEqual(['draft 2×002310'])
  return held
}
async function colleagueOrders(held: Press, qty: number): Promise<void> {
  await raise(at.mate, { ...press(at, at.mate, { '002310': qty }, held), p_docs: [] })
}
async function colleagueSigns(held: Press, more: Row): Promise<void> {
  const { id } = held.p_docs[0]!.head
  const { mark } = (await at.mate.client.rpc('rn_paper', { p_id: id }, { get: true })).data as Row
  const { moved, short } = await ask(at.mate, 'rn_sign', { p_docs: [{ id, mark }], p_ink: inkBy('Pat'), ...more })
  expect([moved, short]).toEqual([[], undefined])
}
const stock = () =>
  backend.sql(
    `insert into rn_stock_moves (distributor_id, location_id, part_no, qty, reason) values ($1, $2, '002310', 90, 'count')`,
    [at.distributor_id, at.van.id],
  )

/** Lands the signed paper twice. Each time, the store's documents have to be `expected`. */
async function lands(held: Press, ...expected: string[]): Promise<void> {
  const more = { ink: inkBy('Quinn'), payment: paid(42.5, null, 'cash'), submit: handover() }
  for (let turn = 0; turn < 2; turn++) {
    const answer = await land(held, more)
    expect(answer).not.toHaveProperty('refused')
    expect(await papers()).toEqual(expected)
  }
}

test('a colleague has had more signed and paid meanwhile: both signatures stand for their own lines, with their own money', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 30)
  await colleagueSigns(held, { p_payment: paid(637.5, '77'), p_submit: handover(at.mate) })
  await lands(held, 'signed 30×002310 Pat 637.5 check 77 twice', 'signed 2×002310 Quinn 42.5 cash twice')
})

test('signed for later than here', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 30)
  const early = now()
  await colleagueSigns(held, { p_payment: paid(637.5, '77'), p_submit: handover(at.mate) })
  const more = { ink: { ...inkBy('Quinn'), signed_at: early }, payment: paid(42.5, null, 'cash'), submit: handover() }
  await land(held, more)
  expect(await papers()).toEqual(['signed 30×002310 Pat 637.5 check 77 twice', 'signed 2×002310 Quinn 42.5 cash twice'])
})

test('issued without ink', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 30)
  await colleagueSigns(held, { p_payment: paid(637.5, '77'), p_submit: handover(at.mate) })
  const boss = await backend.login({ role: 'distributor_admin', distributor_id: at.distributor_id })
  await boss.client.from('rn_invoices').update({ signature: null }).eq('id', held.p_docs[0]!.head.id).throwOnError()
  await lands(held, 'issued 30×002310 637.5 check 77 twice', 'signed 2×002310 Quinn 42.5 cash twice')
})

test('pulled short', async () => {
  await stock()
  const held = await unheard()
  const { id } = held.p_docs[0]!.head
  await aGrant(backend, at.distributor_id, 'warehouse_manager', 'pull_orders')
  const hal = await backend.login({ role: 'warehouse_manager', distributor_id: at.distributor_id })
  await at.mate.client.from('rn_invoices').update({ status: 'ordered' }).eq('id', id).throwOnError()
  await hal.client.from('rn_invoices').update({ pulled_by: hal.id }).eq('id', id).throwOnError()
  await hal.client.from('rn_invoice_lines').update({ qty: 1, qty_asked: 2 }).eq('invoice_id', id).throwOnError()
  expect(await papers()).toEqual(['ordered 1×002310'])
  await lands(held, 'ordered 1×002310 twice', 'signed 2×002310 Quinn 42.5 cash twice')
})

test('the same lines, signed for by another hand: one paper, and the money of both', async () => {
  await stock()
  const held = await unheard()
  await colleagueSigns(held, { p_payment: paid(42.5, '77'), p_submit: handover(at.mate) })
  await lands(held, 'signed 2×002310 Quinn 42.5 check 77, 42.5 cash')
})

test('the call orders more by now, and nobody has signed: its paper says what was signed for', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 30)
  await lands(held, 'signed 2×002310 Quinn 42.5 cash')
})

test('the office has cleared it where it had landed: it stays off', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 30)
  await colleagueSigns(held, { p_payment: paid(637.5, '77'), p_submit: handover(at.mate) })
  const more = { ink: inkBy('Quinn'), payment: paid(42.5, null, 'cash'), submit: handover() }
  const { docs } = await land(held, more)
  const boss = await backend.login({ role: 'distributor_admin', distributor_id: at.distributor_id })
  for (const change of [{ signature: null }, { status: 'void' }]) {
    await boss.client.from('rn_invoices').update(change).eq('id', docs[0].id).throwOnError()
    const before = await papers()
    expect(await land(held, more)).toMatchObject({ cleared: [docs[0].id] })
    expect(await papers()).toEqual(before)
  }
})

test.each(['of the same rep', 'of another'])('the office has put its draft right to a store %s', async whose => {
  await stock()
  const held = await unheard()
  const { distributor_id } = at
  const other = await aStore(backend, whose === 'of another' ? await aTerritory(backend, distributor_id) : at.territory)
  const { id } = held.p_docs[0]!.head
  const boss = await backend.login({ role: 'distributor_admin', distributor_id })
  await boss.client.from('rn_invoices').update({ account_id: other.id }).eq('id', id).throwOnError()
  await lands(held, 'signed 2×002310 Quinn 42.5 cash')
  expect(await backend.sql('select status from rn_invoices where account_id = $1', [other.id])).toEqual([
    { status: 'draft' },
  ])
})

test('the same goods, written otherwise', async () => {
  await stock()
  const held = await unheard()
  const { id } = held.p_docs[0]!.head
  await backend.sql(
    `with one as (update rn_invoice_lines set qty = 1, part_no = '2310' where invoice_id = $1 returning *)
     insert into rn_invoice_lines (distributor_id, invoice_id, part_no, product_id, qty, unit_price, unit_incentive)
     select distributor_id, invoice_id, part_no, product_id, 1, unit_price, unit_incentive from one`,
    [id],
  )
  await colleagueSigns(held, { p_submit: handover(at.mate) })
  await lands(held, 'signed 1×2310,1×2310 Quinn 42.5 cash')
})

test('a driver was to bring it', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 3)
  await at.mate.client
    .from('rn_invoices')
    .update({ status: 'ordered' })
    .eq('id', held.p_docs[0]!.head.id)
    .throwOnError()
  await lands(held, 'ordered 1×002310', 'signed 2×002310 Quinn 42.5 cash')
})

test('a driver has brought it', async () => {
  await stock()
  const held = await unheard()
  const { id } = held.p_docs[0]!.head
  await at.mate.client.from('rn_invoices').update({ status: 'ordered' }).eq('id', id).throwOnError()
  await colleagueSigns(held, { p_submit: handover(at.mate) })
  await lands(held, 'signed 2×002310 Pat twice', 'signed 2×002310 Quinn 42.5 cash twice')
})

test.each([
  { what: 'comes off with its money', expected: 'draft 2×002310' },
  { what: 'comes off, and what a colleague took stays', other: true, expected: 'draft 2×002310 10 check 77' },
  {
    what: 'stays where the goods have been handed over since',
    goes: true,
    expected: 'signed 2×002310 Quinn 42.5 cash',
  },
  { what: 'makes way for the next', next: true, expected: 'signed 2×002310 Pat 20 check' },
])('ink that had landed unheard and was cleared on the device $what', async ({ other, goes, next, expected }) => {
  await stock()
  const held = await unheard()
  const { id } = held.p_docs[0]!.head
  const [ink, payment] = [inkBy('Quinn'), paid(42.5, null, 'cash')]
  await land(held, { ink, payment })
  expect(await papers()).toEqual(['draft 2×002310 Quinn 42.5 cash'])
  if (other)
    await backend.sql(
      `insert into rn_payments (distributor_id, account_id, territory_id, invoice_id, method, amount, reference, received_on, week_ending, received_by)
       select distributor_id, account_id, territory_id, id, 'check', 10, '77', doc_date, week_ending, $2 from rn_invoices where id = $1`,
      [id, at.mate.id],
    )
  if (goes) await ask(at.mate, 'rn_sign', { p_docs: [{ id }], p_submit: handover(at.mate) })
  const cleared = [{ ink_id: ink.ink_id, payment_id: payment.id }]
  const more = next ? { ink: inkBy('Pat'), payment: paid(20), submit: handover() } : {}
  for (let turn = 0; turn < 2; turn++) {
    expect(await land(held, { ...more, cleared })).not.toHaveProperty('refused')
    expect(await papers()).toEqual([expected])
  }
})

test('in a week that was reopened beneath a later one, too, it comes off with its money', async () => {
  await stock()
  const { distributor_id, territory } = at
  for (const week_ending of ['2026-10-16', '2026-10-23'])
    await aRow(backend, 'rn_week_checkins', {
      distributor_id,
      territory_id: territory.id,
      week_ending,
      submitted_at: now(),
    })
  await backend.sql(
    `update rn_week_checkins set submitted_at = null where territory_id = $1 and week_ending = '2026-10-16'`,
    [territory.id],
  )
  const held = await unheard()
  const [ink, payment] = [inkBy('Quinn'), paid(42.5)]
  await land(held, { ink, payment })
  expect(await papers()).toEqual(['draft 2×002310 Quinn 42.5 check'])
  await land(held, { cleared: [{ ink_id: ink.ink_id, payment_id: payment.id }] })
  expect(await papers()).toEqual(['draft 2×002310'])
})

test('the same lines, signed for later by another hand: that ink stands, and the money of both', async () => {
  await stock()
  const held = await unheard()
  const more = { ink: inkBy('Quinn'), payment: paid(42.5, null, 'cash'), submit: handover() }
  await colleagueSigns(held, { p_payment: paid(42.5, '77'), p_submit: handover(at.mate) })
  for (let turn = 0; turn < 2; turn++) {
    expect(await land(held, more)).not.toHaveProperty('refused')
    expect(await papers()).toEqual(['signed 2×002310 Pat 42.5 check 77, 42.5 cash'])
  }
})

test('a colleague’s ink was cleared and the draft is open again: what was paid for it stays', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 30)
  await colleagueSigns(held, { p_payment: paid(637.5, '77') })
  await at.mate.client.from('rn_invoices').update({ signature: null }).eq('id', held.p_docs[0]!.head.id).throwOnError()
  await lands(held, 'signed 2×002310 Quinn 637.5 check 77, 42.5 cash')
})

test('a slip, which has no prices, is signed for twice and stays one', async () => {
  const held = press(at, at.rep, { '500': 12 })
  await raise(at.rep, { ...held, p_docs: [] })
  await land(held)
  await colleagueSigns(held, { p_submit: handover(at.mate) })
  for (let turn = 0; turn < 2; turn++) {
    await land(held, { ink: inkBy('Quinn'), submit: handover() })
    expect(await papers()).toEqual(['signed 12×500 Quinn'])
  }
})

test('a paper beside which it has landed is open again: sent once more, it stays where it is', async () => {
  await stock()
  const held = await unheard()
  await colleagueOrders(held, 30)
  await colleagueSigns(held, {})
  const more = { ink: inkBy('Quinn'), payment: paid(42.5, null, 'cash'), submit: handover() }
  await land(held, more)
  await at.mate.client.from('rn_invoices').update({ signature: null }).eq('id', held.p_docs[0]!.head.id).throwOnError()
  // The draft bills what the signed document leaves of the order.
  for (let turn = 0; turn < 2; turn++) {
    await land(held, more)
    expect(await papers()).toEqual(['draft 28×002310 twice', 'signed 2×002310 Quinn 42.5 cash twice'])
  }
})

test('money that is stated anew stays with whoever took it, whoever sends that', async () => {
  await stock()
  const held = await unheard()
  const received_by = at.rep.id
  await land(held, { ink: inkBy('Quinn'), payment: { ...paid(42.5, null, 'cash'), received_by } })
  // The store signs once more. A colleague has signed in on the device by now, and sends that.
  const more = { ink: inkBy('Quinn'), payment: { ...paid(40, null, 'cash'), received_by }, submit: handover() }
  await ask(at.mate, 'rn_paper_land', {
    ...held,
    p_save: undefined,
    p_docs: held.p_docs.map(doc => ({ ...doc, ...more })),
  })
  expect(
    await backend.sql('select amount::float, received_by from rn_payments where account_id = $1', [at.store.id]),
  ).toEqual([{ amount: 40, received_by }])
})
