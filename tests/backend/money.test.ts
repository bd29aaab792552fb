// A store's payment is on file once, with the day and the week in which it came, until somebody says that it was not kept.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { paidWith } from '../../public/paper/payments.ts'
import { PAY_WAYS, rnPayMethodOf } from '../../public/session/documents/pay-ways.ts'
import { aShop, ask, now, press, raise, type Shop } from './acts.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aRow, whileUncommitted, type Row } from './make.ts'

let backend: TestBackend
let at: Shop
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
})

const ink = () => ({
  ink_id: randomUUID(),
  signature: 'data:image/png;base64,AAAA',
  signed_at: now(),
  received_by: 'Pat',
})
const check = (amount: number | null, reference: string) => ({
  id: randomUUID(),
  method: 'check',
  amount,
  reference,
  received_on: '2026-10-14',
  week_ending: '2026-10-16',
})
const handover = () => ({
  delivered_at: now(),
  delivered_by: at.rep.id,
  doc_date: '2026-10-15',
  week_ending: '2026-10-16',
})
const read = async (id: string): Promise<Row> =>
  (await at.rep.client.rpc('rn_paper', { p_id: id }, { get: true })).data as Row

/** An invoice for `qty` pieces at 21.25 each, on a call of its own, or on the call of the invoice `beside`. */
async function anInvoice(qty: number, beside?: Row): Promise<Row> {
  const asked = press(at, at.rep, { '002310': qty })
  if (beside) {
    const { visit_id, id } = beside.doc
    asked.p_docs[0]!.head.visit_id = visit_id
    Object.assign(asked, { p_visit: visit_id, p_save: null, p_beside: [id] })
  }
  const { docs } = await raise(at.rep, asked)
  return read(docs[0].id)
}

type Paid = ReturnType<typeof check>
const signing = ({ doc, mark }: Row, p_payment: Paid | null, p_submit: Row | null = handover()) => ({
  p_docs: [{ id: doc.id, mark }],
  p_ink: ink(),
  p_payment,
  p_submit,
})
const sign = (paper: Row, paid: Paid | null, submit?: Row | null, by = at.rep) =>
  ask(by, 'rn_sign', signing(paper, paid, submit))
/** An invoice that was signed for, and paid with a check. */
async function sold(qty: number, amount: number, reference: string): Promise<Row> {
  const paper = await anInvoice(qty)
  await sign(paper, check(amount, reference))
  return paper
}
async function cancel({ doc }: Row): Promise<void> {
  const { data } = await at.rep.client.from('rn_invoices').update({ status: 'void' }).eq('id', doc.id).select('id')
  expect(data).toHaveLength(1)
}
const turnIn = () =>
  aRow(backend, 'rn_week_checkins', {
    distributor_id: at.distributor_id,
    territory_id: at.territory.id,
    week_ending: '2026-10-16',
    submitted_at: now(),
  })

/** Every payment, with the state of its paper and its week. */
const money = async () =>
  (
    await backend.sql(
      `select concat_ws(' ', trim_scale(p.amount), p.reference, i.status, p.week_ending) as said
       from rn_payments p left join rn_invoices i on i.id = p.invoice_id where p.distributor_id = $1 order by p.created_at, p.id`,
      [at.distributor_id],
    )
  ).map(({ said }) => said)
const waiting = async (): Promise<Row[]> =>
  (await at.rep.client.from('rn_waiting_money').select('*').eq('account_id', at.store.id).order('created_at')).data!
const notKept = async (ids: string[], by = at.rep) => ask(by, 'rn_money_back', { p_ids: ids })

test('what was taken on two calls that are void joins the next invoice, as far as that is due; what comes on top is a payment of its own', async () => {
  for (const [amount, reference] of [
    [40, '77'],
    [10, '78'],
    [30, '79'],
  ] as const)
    await cancel(await sold(2, amount, reference))
  const next = await anInvoice(3)
  expect(next.waiting.map(({ amount, reference }: Row) => [amount, reference])).toEqual([
    [40, '77'],
    [10, '78'],
    [30, '79'],
  ])
  const { paper } = await sign(next, check(13.75, '80'))
  expect(paper.payments.map(({ reference }: Row) => reference)).toEqual(['77', '78', '80'])
  expect(paper.waiting).toMatchObject([{ reference: '79' }])
  // Once this invoice is void, too, everything that it was paid with waits again.
  await cancel(next)
  expect((await waiting()).map(({ reference }) => reference)).toEqual(['77', '78', '79', '80'])
})

test('what waits pays the tax of the next invoice, too', async () => {
  await cancel(await sold(2, 42.5, '77'))
  await cancel(await sold(2, 3, '78'))
  const { doc } = await anInvoice(2)
  await at.rep.client.from('rn_invoices').update({ tax_amount: 3 }).eq('id', doc.id).throwOnError()
  const { paper } = await sign(await read(doc.id), null)
  expect(paper.payments.map(({ reference }: Row) => reference)).toEqual(['77', '78'])
})

test('a week that is turned in stays as it was, and holds up no corrected invoice', async () => {
  const first = await sold(2, 40, '77')
  await turnIn()
  await cancel(first)
  expect(await sign(await anInvoice(3), check(5, '78'))).toMatchObject({ paper: { doc: { status: 'signed' } } })
  expect(await money()).toEqual(['40 77 signed 2026-10-16', '5 78 signed 2026-10-23'])
})

test('nor one whose ink was cleared; the next signature states only what is the open week’s', async () => {
  const paper = await anInvoice(3)
  await sign(paper, check(40, '77'), null)
  await turnIn()
  const signAgain = async (paid: (stated: Row | null) => Paid) => {
    await at.rep.client.from('rn_invoices').update({ signature: null }).eq('id', paper.doc.id)
    const again = await read(paper.doc.id)
    const [{ payment, booked }] = again.call
    expect(booked).toMatchObject([{ amount: 40 }])
    expect(await sign(again, paid(payment), null)).toMatchObject({ recorded: null, paper: { visit: 'open' } })
  }
  await signAgain(stated => {
    expect(stated).toBeNull()
    return check(5, '78')
  })
  await signAgain(stated => ({ ...check(23.75, '78'), id: stated!.id }))
  expect(await money()).toEqual(['40 77 draft 2026-10-16', '23.75 78 draft 2026-10-23'])
})

test('what was not kept comes off the open week; one that is turned in stays, and the open one takes it off', async () => {
  const first = await sold(2, 40, '77')
  await cancel(first)
  const [one] = await waiting()
  const other = await aShop(backend)
  expect(await notKept([one!.id], other.rep)).toMatchObject({ message: 'That store is outside your reach.' })
  expect([await notKept([one!.id]), await notKept([one!.id]), await money()]).toEqual([40, 0, []])

  const second = await sold(2, 40, '77')
  const { id } = (await read(second.doc.id)).payments[0]
  await turnIn()
  // An invoice that isn't void keeps its money.
  expect(await notKept([id])).toBe(0)
  await cancel(second)
  const answers = await Promise.all([1, 2, 3].map(() => notKept([id])))
  expect(answers.map(Number).toSorted((a, b) => a - b)).toEqual([0, 0, 40])
  const [open] = await backend.sql('select private.pay_week(private.today($1), $1)::text as week', [at.distributor_id])
  const settled = ['40 77 void 2026-10-16', `-40 not kept: ${second.doc.document_no} 77 ${open!.week}`]
  expect([await money(), await waiting()]).toEqual([settled, []])

  // Money that wasn't kept pays no later invoice, and nobody writes such a row by hand.
  const next = await anInvoice(1, second)
  expect((await sign(next, null)).paper.payments).toEqual([])
  const payments = at.rep.client.from('rn_payments')
  expect((await payments.update({ invoice_id: next.doc.id }).eq('id', id)).error?.message).toMatch(
    /^A payment only moves/,
  )
  const { received_on, method } = check(null, '')
  const byHand = {
    account_id: at.store.id,
    distributor_id: at.distributor_id,
    method,
    received_on,
    amount: -5,
    returns: id,
  }
  expect((await payments.insert(byHand)).error?.message).toMatch(/violates check/)
  expect(await money()).toEqual(settled)
})

/** An invoice that was made, signed and paid without signal. */
async function landing(qty: number, payment: Paid): Promise<() => Promise<Row>> {
  const { p_visit, p_save, p_docs } = press(at, at.rep, { '002310': qty })
  const docs = p_docs.map(doc => ({ ...doc, ink: ink(), payment, submit: handover() }))
  await ask(at.rep, 'rn_visit_save', { p_visit: p_save!.visit, p_lines: p_save!.lines, p_seen: null, p_gone: [] })
  return () => ask(at.rep, 'rn_paper_land', { p_visit, p_docs: docs })
}

test('signed without signal: where all was paid again it goes on waiting, and what was handed back does not come back with an answer that was lost', async () => {
  await cancel(await sold(2, 40, '77'))
  const [full, rest] = [await landing(1, check(21.25, '78')), await landing(3, check(23.75, '79'))]
  expect(await full()).not.toHaveProperty('refused')
  expect(await waiting()).toMatchObject([{ reference: '77' }])
  const { docs } = await rest()
  const after = ['40 77 signed 2026-10-16', '21.25 78 signed 2026-10-16', '23.75 79 signed 2026-10-16']
  for (const land of [rest, full]) await land()
  expect(await money()).toEqual(after)

  await cancel({ doc: docs[0] })
  expect(Number(await notKept((await waiting()).map(({ id }) => id)))).toBe(63.75)
  await rest()
  expect(await money()).toEqual(['21.25 78 signed 2026-10-16'])
})

test('paper that a device sends in vain tells what money waits, too', async () => {
  await cancel(await sold(2, 40, '77'))
  const { p_visit, p_save, p_docs } = press(at, at.rep, { '002310': 2 })
  const lines = p_save!.lines.map((line: Row) => ({ ...line, ordered: null }))
  await ask(at.rep, 'rn_visit_save', { p_visit: p_save!.visit, p_lines: lines })
  const answer = await ask(at.rep, 'rn_paper_land', { p_visit, p_docs })
  expect(answer).toMatchObject({ followed: { docs: [], gone: [{}] }, waiting: [{ reference: '77' }] })
})

test('a draft that is deleted gives back what had joined it; one that goes along with void paper leaves there what was taken for it', async () => {
  await cancel(await sold(2, 40, '77'))
  const draft = await anInvoice(3)
  await sign(draft, check(5, '78'), null)
  await at.rep.client.from('rn_invoices').delete().eq('id', draft.doc.id)
  expect(await money()).toEqual(['40 77 void 2026-10-16'])

  const main = await anInvoice(1)
  await sign(main, null)
  const along = await anInvoice(4, main)
  const { paper } = await sign(along, check(45, '79'), null)
  await turnIn()
  await cancel(main)
  const go = async (p_signed_at: string | null, by = at.rep) =>
    ask(by, 'rn_draft_along', { p_draft: along.doc.id, p_signed_at, p_void: main.doc.id })
  expect(await go(null)).toEqual([])
  expect(await go(paper.doc.signed_at, (await aShop(backend)).rep)).toHaveProperty('message')
  expect([await go(paper.doc.signed_at), await go(paper.doc.signed_at)]).toEqual([[along.doc.id], []])
  expect((await waiting()).map(({ reference, document_no }) => [reference, document_no])).toEqual([
    ['77', main.doc.document_no],
    ['79', main.doc.document_no],
  ])
})

test('a draft that is just being deleted takes no more money', async () => {
  const { doc } = await anInvoice(2)
  const { distributor_id, account_id, id: invoice_id } = doc
  const { error } = await whileUncommitted(backend, at.rep, 'delete from rn_invoices where id = $1', [invoice_id], () =>
    at.rep.client.from('rn_payments').insert({ distributor_id, account_id, invoice_id, ...check(10, '7') }),
  )
  expect(error?.message).toBe('This payment names a document that its store does not have.')
})

test('after a lost answer another amount is stated, and what has joined stays', async () => {
  await cancel(await sold(2, 40, '77'))
  const asked = signing(await anInvoice(3), check(20, '78'))
  for (const [amount, ...own] of [
    [20, '20 78 signed 2026-10-16'],
    [23.75, '23.75 78 signed 2026-10-16'],
    [null],
  ] as const) {
    await ask(at.rep, 'rn_sign', { ...asked, p_payment: { ...asked.p_payment, amount } })
    expect(await money()).toEqual(['40 77 signed 2026-10-16', ...own])
  }
})

test('signed for at the same instant, one of two invoices gets it; said not to be kept meanwhile, it is either gone or paid with', async () => {
  const count = {
    distributor_id: at.distributor_id,
    location_id: at.van.id,
    part_no: '002310',
    qty: 999,
    reason: 'count',
  }
  await aRow(backend, 'rn_stock_moves', count)
  const of = async (...papers: Row[]) =>
    (await Promise.all(papers.map(({ doc }) => read(doc.id)))).flatMap(({ payments }) => payments).length
  for (let turn = 0; turn < 8; turn++) {
    await cancel(await sold(2, 40, `n${turn}`))
    const papers = [await anInvoice(2), await anInvoice(2)] as const
    const both = await Promise.all([sign(papers[0], null), sign(papers[1], null, undefined, at.mate)])
    expect(both).toMatchObject([1, 2].map(() => ({ paper: { doc: { status: 'signed' } } })))
    expect(await of(...papers)).toBe(1)

    await cancel(await sold(2, 40, `m${turn}`))
    const [{ id }] = (await waiting()) as [Row]
    const next = await anInvoice(2)
    const [, off] = await Promise.all([sign(next, null), notKept([id], at.mate)])
    expect((await of(next)) + Number(off) / 40).toBe(1)
  }
})

test('an invoice stays payable as its store paid when it signed, whatever its terms are later', async () => {
  const settle = (row: Row) =>
    backend.sql(
      `insert into rn_account_settings (distributor_id, account_id, pay_method, terms) values ($1, $2, $3, $4)
       on conflict (account_id) do update set pay_method = $3, terms = $4`,
      [at.distributor_id, at.store.id, row.pay_method ?? null, row.terms ?? null],
    )
  const way = async ({ doc }: Row) => {
    const { doc: now, store } = await read(doc.id)
    return paidWith(now, rnPayMethodOf(store)).pay_method
  }
  for (const row of [
    {},
    { terms: ' cod ' },
    { pay_method: 'net30', terms: 'Credit Card' },
    { pay_method: 'cash', terms: 'COD' },
  ]) {
    await settle(row)
    const paper = await anInvoice(1)
    await sign(paper, null)
    await settle(row.terms ? { terms: 'Net 30' } : { terms: 'COD' })
    expect(await way(paper)).toBe(rnPayMethodOf(row))
  }
  // Without a signature, the terms of today count.
  const paper = await anInvoice(1)
  await sign(paper, null, null)
  await settle({ terms: 'Cash' })
  expect(await way(paper)).toBe('net30')
  await at.rep.client.from('rn_invoices').update({ signature: null }).eq('id', paper.doc.id)
  expect(await way(paper)).toBe('cash')
})

test('the database takes every way to pay that pages offer', async () => {
  const taken = async (table: string, column: string) => {
    const name = `${table}_${column}_check`
    const [row] = await backend.sql('select pg_get_constraintdef(oid) as rule from pg_constraint where conname = $1', [
      name,
    ])
    return row!.rule.match(/(?<=')\w+(?='::)/g)
  }
  const ways = Object.keys(PAY_WAYS)
  expect(await taken('rn_payments', 'method')).toEqual(ways)
  expect(await taken('rn_invoices', 'paid_by')).toEqual(['charge', ...ways])
  expect(await taken('rn_account_settings', 'pay_method')).toEqual(['net30', ...ways])
  expect(await taken('rn_invoices', 'signed_pay_method')).toEqual(['net30', ...ways])
})
