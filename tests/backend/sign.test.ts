// One signature in one request: purchase orders, ink, money, signer and handover are written together, or nothing is.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { aShop, ask, now, press, raise, type Shop } from './acts.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aGrant, aRow, type Row } from './make.ts'

let backend: TestBackend
let at: Shop
/** The invoice for 6 × 002310 and the OEM slip of one call, as `rn_paper` answers them. */
let invoice: Row
let slip: Row

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
  ;[invoice, slip] = await paperFor({ '002310': 6, '500': 12 })
})

const read = async ({ doc }: Row, by = at.rep) =>
  (await by.client.rpc('rn_paper', { p_id: doc.id }, { get: true })).data

async function paperFor(order: Record<string, number>): Promise<[Row, Row]> {
  const { docs } = await raise(at.rep, press(at, at.rep, order))
  return Promise.all(docs.map(({ id }: Row) => read({ doc: { id } }))) as Promise<[Row, Row]>
}

const image = 'data:image/png;base64,AAAA'
const inkBy = (received_by = 'Pat', more: Row = {}) => ({
  ink_id: randomUUID(),
  signature: image,
  signed_at: now(),
  received_by,
  ...more,
})
const check = (amount: number | null = 127.5, more: Row = {}) => ({
  id: randomUUID(),
  method: 'check',
  amount,
  reference: '77',
  received_on: '2026-10-14',
  week_ending: '2026-10-16',
  ...more,
})
const handover = (by = at.rep, more: Row = {}) => ({
  delivered_at: now(),
  delivered_by: by.id,
  doc_date: '2026-10-15',
  week_ending: '2026-10-16',
  ...more,
})
const shown = ({ doc, mark }: Row, more: Row = {}) => ({ id: doc.id, mark, ...more })

interface Signing {
  p_docs: Row[]
  p_ink?: Row | null
  p_payment?: Row | null
  p_submit?: Row | null
}
const sign = (asked: Signing, by: Login = at.rep) => ask(by, 'rn_sign', asked)

/** Makes the van's stock of the part exactly `qty`. */
async function load(qty: number): Promise<void> {
  const { distributor_id, van } = at
  await backend.sql('delete from rn_stock_moves where distributor_id = $1', [distributor_id])
  await aRow(backend, 'rn_stock_moves', {
    distributor_id,
    location_id: van.id,
    part_no: '002310',
    qty,
    reason: 'count',
  })
}

/** Goods, money and paper as plain SQL has them. */
async function books(): Promise<string[]> {
  const own = [at.distributor_id]
  const rows = await backend.sql(
    `select 'van ' || trim_scale(sum(qty)) as words, 0 as nth from rn_stock_moves where distributor_id = $1 and location_id = $2
     union all select concat_ws(' ', kind, status, i.received_by, customer_po, trim_scale(p.amount), p.method), 1
       from rn_invoices i left join rn_payments p on p.invoice_id = i.id where i.distributor_id = $1
     union all select 'elsewhere ' || trim_scale(amount), 2 from rn_payments
       where distributor_id = $1 and invoice_id not in (select id from rn_invoices)
     union all select 'knows ' || name, 3 from rn_account_employees where distributor_id = $1
     order by nth, words desc`,
    [...own, at.van.id],
  )
  return rows.map(({ words }) => words)
}

const everything = async () =>
  Promise.all(
    ['rn_visits', 'rn_invoices', 'rn_invoice_lines', 'rn_payments', 'rn_stock_moves', 'rn_account_employees'].map(
      table => backend.sql(`select * from ${table} where distributor_id = $1 order by id`, [at.distributor_id]),
    ),
  )

test('one request signs two documents, takes the money and hands the goods over; sent again it changes nothing', async () => {
  const asked = {
    p_docs: [shown(invoice, { customer_po: 'PO 7' }), shown(slip)],
    p_ink: inkBy('Pat  Lee', { paid_by: 'check' }),
    p_payment: check(),
    p_submit: handover(),
  }
  const answer = await sign(asked)
  expect(answer).toMatchObject({
    moved: [],
    recorded: null,
    signer: '',
    paper: { doc: { status: 'signed', paid_by: 'check' }, visit: 'complete', payments: [{ amount: 127.5 }] },
  })
  expect(answer.paper).toEqual(await read(invoice))
  const after = await everything()
  expect(await books()).toEqual([
    'van 4',
    'product signed Pat  Lee PO 7 127.5 check',
    'oem signed Pat  Lee',
    'knows Pat Lee',
  ])
  expect((await read(slip)).doc.paid_by).toBeNull()
  expect(await sign(asked)).toEqual(answer)
  expect(await everything()).toEqual(after)
})

test('a purchase order that was corrected since stays, whatever is sent again; one typed anew replaces what had landed', async () => {
  const { client } = at.mate
  const press = (more: Row) => sign({ p_docs: [shown(invoice, more)], p_ink: ink })
  const ink = inkBy()
  const po = async () => (await read(invoice)).doc.customer_po
  await press({ customer_po: 'PO 7' })
  await press({ customer_po: 'PO 8', unheard: ['PO 7'] })
  expect(await po()).toBe('PO 8')
  await client.from('rn_invoices').update({ customer_po: 'PO 9' }).eq('id', invoice.doc.id)
  for (const unheard of [undefined, ['PO 7']]) await press({ customer_po: 'PO 8', unheard })
  expect(await po()).toBe('PO 9')
})

test('ink alone, then Submit alone', async () => {
  const ink = { p_docs: [shown(invoice)], p_ink: inkBy() }
  const inked = await sign(ink)
  expect(await books()).toEqual(['van 10', 'product draft Pat', 'oem draft', 'knows Pat'])
  // The signature is sent again, and others have emptied the van by now.
  await load(1)
  expect(await sign(ink)).toMatchObject({ moved: [], signer: '', paper: { stops: true } })
  await load(10)
  const submit = { p_docs: [shown(inked.paper, { notes: 'Left at the desk' })], p_submit: handover() }
  const answer = await sign(submit)
  expect(answer).toMatchObject({ signer: null, paper: { doc: { status: 'signed', notes: 'Left at the desk' } } })
  expect(await books()).toEqual(['van 4', 'product signed Pat', 'oem draft', 'knows Pat'])
  const after = await everything()
  expect(await sign(submit)).toEqual(answer)
  expect(await everything()).toEqual(after)
})

test('a refusal names its step and its document, and nothing is written', async () => {
  await backend.sql('update rn_distributor_settings set rep_po_after_close = false where distributor_id = $1', [
    at.distributor_id,
  ])
  const [done] = await paperFor({ '002310': 1 })
  const { paper: closed } = await sign({ p_docs: [shown(done)], p_ink: inkBy(), p_submit: handover() })
  const { paper: inked } = await sign({ p_docs: [shown(invoice)], p_ink: inkBy() })
  const ofNobody = await backend.login({ role: 'fieldhand', distributor_id: null })
  const cases: [details: string, on: Row, message: string, asked: Signing][] = [
    [
      'po',
      closed,
      'This document is closed. Only a distributor admin can change its PO.',
      { p_docs: [shown(slip, { customer_po: 'PO 7' }), shown(closed, { customer_po: 'PO 7' })] },
    ],
    [
      'ink',
      inked,
      'This document is already signed. Clear the signature first, then sign again.',
      { p_docs: [shown(slip), shown(inked)], p_ink: inkBy() },
    ],
    ['payment', slip, 'new row for relation', { p_docs: [shown(slip)], p_ink: inkBy(), p_payment: check(-1) }],
    // When the second document is refused, the first one is issued already, and its stock has moved. All of that has to be undone.
    [
      'submit',
      slip,
      'Capture the signature first — Submit is the last step.',
      { p_docs: [shown(inked), shown(slip)], p_submit: handover() },
    ],
    [
      'submit',
      slip,
      'That person does not belong to this distributor.',
      { p_docs: [shown(slip)], p_ink: inkBy(), p_submit: handover(ofNobody) },
    ],
  ]
  const before = await everything()
  for (const [details, on, message, asked] of cases) {
    const answer = await sign(asked)
    expect(answer).toMatchObject({ details, hint: on.doc.id, message: expect.stringContaining(message) })
    expect(await everything()).toEqual(before)
  }
})

test('whoever signs does so for what was shown', async () => {
  const { client } = at.mate
  const all = (ink = inkBy()) => ({
    p_docs: [shown(invoice), shown(slip)],
    p_ink: ink,
    p_payment: check(),
    p_submit: handover(),
  })
  const set = (values: Row, { doc }: Row) => client.from('rn_invoices').update(values).eq('id', doc.id)
  const recount = (qty: number, { doc }: Row) =>
    client.from('rn_invoice_lines').update({ qty }).eq('invoice_id', doc.id)
  const moves: [name: string, move: () => PromiseLike<unknown>][] = [
    ['another figure', () => recount(7, invoice)],
    ['sent to the warehouse', () => set({ status: 'ordered' }, invoice)],
    ['signed by somebody else', () => set({ signature: image }, invoice)],
    ['signed and cleared', () => set({ signature: image }, invoice).then(() => set({ signature: null }, invoice))],
    ['deleted', () => client.from('rn_invoices').delete().eq('id', invoice.doc.id)],
  ]
  for (const [name, move] of moves) {
    ;[invoice, slip] = await paperFor({ '002310': 1, '500': 12 })
    await move()
    const before = await everything()
    expect([name, await sign(all())]).toEqual([name, { moved: [invoice.doc.id], paper: await read(invoice) }])
    expect(await everything()).toEqual(before)
  }

  // Nobody signs for a purchase order or a note, so these may change. If only a further document has changed, it is left out, and the first one is
  // signed.
  ;[invoice, slip] = await paperFor({ '002310': 1, '500': 12 })
  await set({ customer_po: 'PO 9', notes: 'Ring twice' }, invoice)
  await recount(24, slip)
  const asked = all()
  expect(await sign(asked)).toMatchObject({ moved: [slip.doc.id], paper: { doc: { status: 'signed' } } })
  expect((await read(slip)).doc).toMatchObject({ status: 'draft', signature: null })

  // A colleague has cleared the signature, or has voided the invoice. Sending the old request again doesn't bring it back.
  for (const values of [{ signature: null }, { status: 'void' }]) {
    await set(values, invoice)
    const before = await everything()
    expect(await sign(asked)).toMatchObject({ moved: [invoice.doc.id] })
    expect(await everything()).toEqual(before)
  }
})

test('every figure of a line is signed for: a new column, too, unless it is named here', async () => {
  const columns = await backend.sql<{ name: string; type: string }>(
    `select attname as name, atttypid::regtype as type from pg_attribute
    where attrelid = 'rn_invoice_lines'::regclass and attnum > 0 and attgenerated = '' and atttypid <> 'uuid'::regtype`,
  )
  const others: Row = { text: 'else', numeric: 7, integer: 7, boolean: true, 'text[]': ['S 1'] }
  const unsigned = []
  for (const { name, type } of columns) {
    const { mark } = await read(invoice)
    await backend.sql(`update rn_invoice_lines set ${name} = $1 where invoice_id = $2`, [others[type], invoice.doc.id])
    if ((await read(invoice)).mark === mark) unsigned.push(name)
  }
  expect(unsigned).toEqual(['oem', 'note', 'sort', 'serials', 'qty_asked', 'short_note', 'qty_back'])
})

test('the van: too little stops even the pen, a little less is asked about, and what others take meanwhile is asked again', async () => {
  const all = (docs: Row[], short?: Row[]) => ({
    p_docs: docs.map(doc => shown(doc)),
    p_ink: inkBy(),
    p_submit: handover(at.rep, short && { short }),
  })
  const lineOf = ({ lines: [line] }: Row) => line.id
  const [more] = await paperFor({ '002310': 13 })
  const stopped = { short: [{ id: lineOf(more), part: '002310', by: 3 }], allowed: 2, stops: true }
  expect(more).toMatchObject(stopped)
  const before = await everything()
  expect(await sign(all([more]))).toEqual({ ...stopped, moved: [] })
  expect(await sign({ p_docs: [shown(more)], p_ink: inkBy() })).toEqual({ ...stopped, moved: [] })
  await backend.sql('update rn_distributor_settings set allow_negative_stock = true where distributor_id = $1', [
    at.distributor_id,
  ])
  expect(await sign(all([more]))).toEqual({ ...stopped, stops: false, moved: [] })
  expect(await everything()).toEqual(before)

  // The van's stock counts with all spellings of the product, less what the first document takes.
  await backend.sql(`update rn_products set part_short = '2310' where id = $1`, [at.products[0]!.id])
  await backend.sql(
    `insert into rn_stock_moves (distributor_id, location_id, part_no, qty, reason) values ($1, $2, '2310', 1, 'count')`,
    [at.distributor_id, at.van.id],
  )
  const [other] = await paperFor({ '002310': 6, NEW: 40 })
  const short = [{ id: lineOf(other), part: '002310', by: 1 }]
  expect(await sign(all([invoice, other]))).toMatchObject({ short, stops: false })
  const asked = all([invoice, other], short)
  await sign(all([(await paperFor({ '002310': 2 }))[0]]))
  const shorter = [{ id: lineOf(other), part: '002310', by: 3 }]
  expect(await sign(asked)).toMatchObject({ short: shorter })
  expect(await sign(all([invoice, other], shorter))).toMatchObject({ moved: [], paper: { doc: { status: 'signed' } } })
  expect((await books())[0]).toBe('van -43')

  // Nobody has ever loaded this part onto the van, or counted it there. So its sales don't tell how much is left.
  const [next] = await paperFor({ NEW: 17 })
  expect(next).toMatchObject({ short: [] })
  await at.rep.client.from('rn_invoices').update({ status: 'void' }).eq('id', other.doc.id)
  expect((await read(next)).short).toEqual([])
  await backend.sql(
    `insert into rn_stock_moves (distributor_id, location_id, part_no, qty, reason) values ($1, $2, 'NEW', 10, 'load')`,
    [at.distributor_id, at.van.id],
  )
  expect((await read(next)).short).toMatchObject([{ part: 'NEW', by: 7 }])
})

/** An invoice that was signed and paid with 127.5, and whose signature was cleared. The payment stays on it. */
async function signedBefore(): Promise<Row> {
  const paid = check()
  await sign({ p_docs: [shown(invoice)], p_ink: inkBy(), p_payment: paid })
  await at.rep.client.from('rn_invoices').update({ signature: null }).eq('id', invoice.doc.id)
  invoice = await read(invoice)
  return paid
}

test('what was handed over is stated with each signature, and counts once', async () => {
  const pay = (p_payment: Row, by = at.rep) =>
    sign({ p_docs: [shown(invoice)], p_ink: inkBy('Pat'), p_payment, p_submit: null }, by)
  const money = async () => (await books()).filter(words => /^(product|elsewhere)/.test(words))

  const paid = await signedBefore()
  expect(await pay({ ...paid })).toMatchObject({ recorded: 127.5 })
  expect(await money()).toEqual(['product draft Pat 127.5 check'])

  for (const [amount, expected] of [
    [45, 'product draft Pat 45 cash'],
    [null, 'product draft Pat'],
  ] as const) {
    ;[invoice] = await paperFor({ '002310': 6 })
    await backend.sql('delete from rn_invoices where distributor_id = $1 and id <> $2', [
      at.distributor_id,
      invoice.doc.id,
    ])
    await backend.sql('delete from rn_payments where distributor_id = $1', [at.distributor_id])
    const before = await signedBefore()
    expect(await pay({ ...before, method: 'cash', amount }, at.mate)).toMatchObject({ recorded: null })
    expect(await money()).toEqual([expected])
  }

  // The window showed no payment, but somebody else has taken one. It is left alone, and the answer tells of it.
  const [other] = await paperFor({ '002310': 1 })
  await sign({ p_docs: [shown(other)], p_ink: inkBy(), p_payment: check(20) })
  await at.rep.client.from('rn_invoices').update({ signature: null }).eq('id', other.doc.id)
  const answer = await sign({ p_docs: [shown(await read(other))], p_ink: inkBy(), p_payment: check(null) })
  expect(answer).toMatchObject({ recorded: 20, paper: { payments: [{ amount: 20 }] } })

  // Once the goods are with the store, the next signature can correct an amount that was mistyped, but not take the payment back.
  const [handed] = await paperFor({ '002310': 1 })
  const last = check(3000)
  await sign({ p_docs: [shown(handed)], p_ink: inkBy(), p_payment: last, p_submit: handover() })
  const signAnew = async (amount: number | null, by = at.rep) => {
    await at.rep.client.from('rn_invoices').update({ signature: null }).eq('id', handed.doc.id)
    const anew = {
      p_docs: [shown(await read(handed))],
      p_ink: inkBy('Pat'),
      p_payment: { ...last, amount },
      p_submit: null,
    }
    const { recorded, paper } = await sign(anew, by)
    return [recorded, ...paper.payments.map((one: Row) => one.amount)]
  }
  expect(await signAnew(30)).toEqual([null, 30])
  expect(await signAnew(null)).toEqual([30, 30])
  // If the week is turned in, only the office can correct the amount.
  await aRow(backend, 'rn_week_checkins', {
    distributor_id: at.distributor_id,
    territory_id: at.territory.id,
    week_ending: handed.doc.week_ending,
    submitted_at: now(),
  })
  expect(await signAnew(3)).toEqual([30, 30])
  expect(
    await signAnew(3, await backend.login({ role: 'distributor_admin', distributor_id: at.distributor_id })),
  ).toEqual([null, 3])
})

test('money of a week that is turned in changes by an admin’s hand alone, and holds up no paper that was signed without signal', async () => {
  const { distributor_id, territory } = at
  const paid = await signedBefore()
  await aRow(backend, 'rn_week_checkins', {
    distributor_id,
    territory_id: territory.id,
    week_ending: paid.week_ending,
    submitted_at: now(),
    submitted_by: at.rep.id,
  })
  const before = await everything()
  const refused = { details: 'payment', message: 'This week has been turned in, so its money can no longer change.' }
  for (const amount of [1, null]) {
    const asked = { p_docs: [shown(invoice)], p_ink: inkBy(), p_payment: { ...paid, amount } }
    expect(await sign(asked)).toMatchObject(refused)
    expect(await everything()).toEqual(before)
    const held = { ...asked, p_docs: [{ id: invoice.doc.id }] }
    expect(await sign(held)).toMatchObject({ paper: { doc: { signature: image } } })
    expect((await books())[1]).toBe('product draft Pat 127.5 check')
    await at.rep.client.from('rn_invoices').update({ signature: null }).eq('id', invoice.doc.id)
    invoice = await read(invoice)
    Object.assign(before, await everything())
  }
  const boss = await backend.login({ role: 'distributor_admin', distributor_id })
  await sign({ p_docs: [shown(invoice)], p_ink: inkBy(), p_payment: { ...paid, amount: 1 } }, boss)
  expect((await books())[1]).toBe('product draft Pat 1 check')
  expect(await backend.sql('select received_by from rn_payments where id = $1', [paid.id])).toEqual([
    { received_by: boss.id },
  ])
})

test('after a lost answer the last press stands: its drawing, its name, its money; the goods leave once', async () => {
  const asked = { p_docs: [shown(invoice), shown(slip)], p_ink: inkBy(), p_payment: check(), p_submit: handover() }
  await sign(asked)
  const last = {
    ...asked,
    p_ink: { ...asked.p_ink, signature: 'data:image/png;base64,BBBB', received_by: 'Sam', signed_at: now() },
    p_payment: { ...asked.p_payment, method: 'cash', amount: 100 },
  }
  const answer = await sign(last)
  expect(answer).toMatchObject({ moved: [], recorded: null })
  expect((await books()).slice(0, 3)).toEqual(['van 4', 'product signed Sam 100 cash', 'oem signed Sam'])
  const after = await everything()
  expect(await sign(last)).toEqual(answer)
  expect(await everything()).toEqual(after)
})

test('paper that was signed without signal lands whole: what was signed last stands, in ink and in money', async () => {
  const held = (at_: string, amount: number | null, more: Row = {}) => ({
    p_docs: [{ id: invoice.doc.id }],
    p_ink: inkBy('Pat', { signed_at: at_ }),
    p_payment: check(amount),
    p_submit: handover(),
    ...more,
  })
  const lands = async (asked: Signing, ...expected: string[]) => {
    const answer = await sign(asked)
    expect(answer).toMatchObject({ moved: [] })
    expect((await books()).slice(0, 2)).toEqual(expected)
    const after = await everything()
    expect(await sign(asked)).toEqual(answer)
    expect(await everything()).toEqual(after)
  }
  const [early, middle, late] = ['2026-10-14T10:00:00Z', '2026-10-14T11:00:00Z', '2026-10-14T12:00:00Z'] as const
  await load(1)
  // The van is short by more than the distributor allows. But the goods are gone, so the paper lands all the same.
  await lands(held(middle, 45), 'van -5', 'product signed Pat 45 check')
  await lands(held(early, 99), 'van -5', 'product signed Pat 45 check')
  await lands(held(late, null), 'van -5', 'product signed Pat')
  await at.rep.client.from('rn_invoices').update({ status: 'void' }).eq('id', invoice.doc.id)
  await lands(held(late, 30), 'van 1', 'product void Pat 30 check')
  // Goods can't be handed over before somebody has signed for them.
  expect(await sign({ p_docs: [{ id: slip.doc.id }], p_submit: handover() })).toMatchObject({ moved: [] })
  expect(await books()).toContain('oem draft')
  expect(await sign({ ...held(late, 30), p_docs: [{ id: randomUUID() }] })).toMatchObject({
    message: 'That store is outside your reach.',
  })
})

test('ink that is not theirs to write waits for whoever it belongs to, and is not taken for written', async () => {
  const held = { p_docs: [{ id: slip.doc.id }], p_ink: inkBy('Pat') }
  await aGrant(backend, at.distributor_id, 'driver', 'deliver')
  const { distributor_id } = at
  for (const role of ['driver', 'warehouse_manager', 'sales_manager']) {
    const other = await backend.login({ role, distributor_id })
    const { data, error } = await other.client.rpc('rn_sign', held)
    expect([role, data, error?.message]).toEqual([role, null, 'That store is outside your reach.'])
  }
  await sign(held)
  expect((await books()).filter(words => words.startsWith('oem'))).toEqual(['oem draft Pat'])
  // A store login can read what the store has signed for, but can't sign it.
  await sign({ p_docs: held.p_docs, p_submit: handover() })
  const clerk = await backend.login({ role: 'parts', distributor_id, dealer_id: at.store.id })
  expect(await sign({ ...held, p_ink: inkBy('Sam') }, clerk)).toMatchObject({
    message: 'That store is outside your reach.',
    hint: slip.doc.id,
  })
})

test('a driver signs for what stands at the door, prices unseen, and adds nobody', async () => {
  const { distributor_id } = at
  await aGrant(backend, distributor_id, 'driver', 'deliver')
  await backend.sql('update rn_distributor_settings set drivers_see_prices = false where distributor_id = $1', [
    distributor_id,
  ])
  const driver = await backend.login({ role: 'driver', distributor_id })
  await at.rep.client.from('rn_invoices').update({ status: 'ordered' }).eq('id', invoice.doc.id)
  const queue = async () =>
    (await driver.client.from('rn_delivery_queue').select('mark').eq('id', invoice.doc.id).single()).data as Row
  const asked = async () => ({
    p_docs: [{ id: invoice.doc.id, customer_po: 'PO 7', ...(await queue()) }],
    p_ink: inkBy(),
    p_submit: handover(driver),
  })
  const seen = await asked()
  await backend.sql('update rn_invoice_lines set unit_price = 21 where invoice_id = $1', [invoice.doc.id])
  expect(await sign(seen, driver)).toMatchObject({ moved: [invoice.doc.id] })
  expect(await sign(await asked(), driver)).toMatchObject({
    moved: [],
    signer: null,
    paper: { doc: { status: 'signed' }, lines: [] },
  })
  expect(await books()).toEqual(['van 10', 'product signed Pat PO 7', 'oem draft'])
})

test('a driver whose answer was lost has the customer write anew, and takes no other ink off', async () => {
  await aGrant(backend, at.distributor_id, 'driver', 'deliver')
  const driver = await backend.login({ role: 'driver', distributor_id: at.distributor_id })
  const { id } = invoice.doc
  await at.rep.client.from('rn_invoices').update({ status: 'ordered' }).eq('id', id)
  const { mark } = (await read(invoice, driver)) as Row
  const first = { p_docs: [{ id, mark }], p_ink: inkBy('P') }
  await sign(first, driver)
  const last = { ...first, p_ink: { ...first.p_ink, received_by: 'Pat' } }
  for (let turn = 0; turn < 2; turn++)
    expect(await sign(last, driver)).toMatchObject({
      moved: [],
      paper: { doc: { status: 'ordered', received_by: 'Pat', signature_clears: 1 } },
    })
  expect(await sign({ ...first, p_ink: inkBy('Sam') }, driver)).toMatchObject({ moved: [id] })
  // A device without signal doesn't know that the delivery is signed already.
  expect(await sign({ p_docs: [{ id }], p_ink: inkBy('Sam') }, driver)).toMatchObject({ details: 'ink' })
  expect(await books()).toEqual(['van 10', 'product ordered Pat', 'oem draft'])
})

test('what is sold after a count is missing in the van, also where the clock of the device is hours behind', async () => {
  const { rep, van } = at
  const counted = { part_no: '002310', counted: 10, seen: { '002310': 10 } }
  await ask(rep, 'rn_count_post', { p_id: randomUUID(), p_location: van.id, p_lines: [counted] })
  const p_ink = inkBy('Pat', { signed_at: new Date(Date.now() - 7_200_000).toISOString() })
  await sign({ p_docs: [shown(invoice)], p_ink, p_submit: handover() })
  expect((await books())[0]).toBe('van 4')
})

test('two people at the same instant, twenty times over: one signs, the other hears that it changed, and no van gives more than somebody agreed to', async () => {
  for (let round = 0; round < 20; round++) {
    await load(10)
    ;[invoice] = await paperFor({ '002310': 6 })
    const signing = (doc: Row, by: Login) => {
      const p_ink = inkBy(by.id)
      return { p_docs: [shown(doc)], p_ink, p_payment: check(), p_submit: handover(by) }
    }
    const go = async (doc: Row, by: Login) => sign(signing(doc, by), by)
    const [one, two] = await Promise.all([go(invoice, at.rep), go(invoice, at.mate)])
    const [first, second] = one.moved.length ? [two, one] : [one, two]
    expect([first.moved, second.moved]).toEqual([[], [invoice.doc.id]])
    expect(second.paper).toEqual(first.paper)
    expect(first.paper.payments).toHaveLength(1)

    // The van has ten pieces, and two calls bill six each.
    await load(10)
    const [[here], [there]] = [await paperFor({ '002310': 6 }), await paperFor({ '002310': 6 })]
    const both = await Promise.all([go(here, at.rep), go(there, at.mate)])
    expect(both.filter(answer => answer.short)).toMatchObject([{ short: [{ by: 2 }], stops: false }])
    expect((await books())[0]).toBe('van 4')
  }
})

test('ink that has landed unheard, and that the office has cleared since, does not come back without a word', async () => {
  const { p_visit, p_save, p_docs } = press(at, at.rep, { '002310': 3 })
  await ask(at.rep, 'rn_visit_save', { p_visit: p_save!.visit, p_lines: p_save!.lines })
  const held = p_docs.map(doc => ({ ...doc, ink: inkBy(), payment: check(60), submit: handover() }))
  const land = () => ask(at.rep, 'rn_paper_land', { p_visit, p_docs: held })
  expect(await land()).toMatchObject({ cleared: [] })
  const [{ head }] = p_docs as [(typeof p_docs)[0]]
  const boss = await backend.login({ role: 'distributor_admin', distributor_id: at.distributor_id })
  await boss.client.from('rn_invoices').update({ signature: null }).eq('id', head.id)
  const before = await everything()
  expect(await land()).toMatchObject({ cleared: [head.id], docs: [{ id: head.id }] })
  expect(await everything()).toEqual(before)
})
