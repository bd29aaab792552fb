// What a login tries by requests of its own, and what bad luck does to honest ones: signed paper, its goods and its money hold.
import { randomUUID } from 'node:crypto'
import { inflateSync } from 'node:zlib'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { inkImage } from '../../public/session/documents/ink.ts'
import { inkOf } from '../ink.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aCounter, aGrant, aRow, aStore, aTerritory, aVan, said, type Counter, type Row } from './make.ts'

let backend: TestBackend
/** The call of 2026-10-14, whose week ends on the 16th. */
let at: Counter
let admin: Login, picker: Login
let line: Row

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aCounter(backend)
  const { distributor_id } = at
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_orders', 'deliver')
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
  picker = await backend.login({ role: 'warehouse_manager', distributor_id })
  line = (await backend.sql('select * from rn_invoice_lines where invoice_id = $1', [at.invoice.id]))[0]!
})

const INK = { signature: inkOf(1), received_by: 'Pat' }
const now = () => new Date().toISOString()
const rows = ({ client }: Login, table: 'rn_invoices' | 'rn_invoice_lines' | 'rn_payments') => client.from(table)
const change = (document: Row, values: Row, by = at.rep) =>
  said(rows(by, 'rn_invoices').update(values).eq('id', document.id).select())
const changeLine = (values: Row, by = at.rep) =>
  said(rows(by, 'rn_invoice_lines').update(values).eq('id', line.id).select())
const remove = (document: Row, by = at.rep) => said(rows(by, 'rn_invoices').delete().eq('id', document.id).select())
const pay = (values: Row = {}, by = at.rep) =>
  said(
    rows(by, 'rn_payments')
      .insert({
        distributor_id: at.distributor_id,
        account_id: at.store.id,
        territory_id: at.territory.id,
        invoice_id: at.invoice.id,
        method: 'cash',
        amount: 100,
        received_on: '2026-10-17',
        week_ending: '2026-10-16',
        received_by: by.id,
        ...values,
      })
      .select(),
  )
const restate = (payment: Row, values: Row, by = at.rep) =>
  said(rows(by, 'rn_payments').update(values).eq('id', payment.id).select())
const turnIn = (territory: Row, week_ending: string) =>
  aRow(backend, 'rn_week_checkins', {
    distributor_id: at.distributor_id,
    territory_id: territory.id,
    week_ending,
    submitted_at: now(),
  })
/** The store goes to another territory, with a rep and a van of its own. */
async function handStoreOver() {
  const south = await aTerritory(backend, at.distributor_id)
  const van = await aVan(backend, south)
  const rep = await backend.login({ role: 'fieldhand', distributor_id: at.distributor_id, territory_id: south.id })
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, at.store.id])
  return { south, van, rep }
}

describe('what somebody signed for', () => {
  test('is not erased, nor the money taken for it', async () => {
    await change(at.invoice, { status: 'ordered' })
    await pay()
    await change(at.invoice, INK)
    await change(at.invoice, { status: 'signed' })
    await change(at.invoice, { signature: null })
    await said(rows(at.rep, 'rn_invoice_lines').delete().eq('invoice_id', at.invoice.id).select())
    expect(await remove(at.invoice)).toBe('This document has been submitted. Void it instead of deleting it.')

    // An order without lines, which a raise that failed half way has left behind, can be deleted. If a draft gets the same id later, the money isn't
    // deleted with it.
    const order = { id: randomUUID(), distributor_id: at.distributor_id, account_id: at.store.id, kind: 'product' }
    const raise = (status: string) =>
      said(
        rows(at.rep, 'rn_invoices')
          .insert({ ...order, status, created_at: '2020-01-01' })
          .select(),
      )
    await raise('ordered')
    const taken = await pay({ invoice_id: order.id })
    for (const status of ['ordered', 'draft', 'draft']) {
      if (status === 'draft') await raise(status)
      expect(await remove(order)).toMatchObject({ status })
    }
    expect(await backend.sql('select id from rn_payments where invoice_id = $1', [order.id])).toEqual([
      { id: taken.id },
    ])
  })

  test('is not changed under its signature: ink that was cleared comes back for the same lines and addressee alone', async () => {
    const other = 'This signature was given for other lines. It has to be signed again.'
    const { unit_price } = line
    const document = at.invoice
    const signs = async (ink: Row) => {
      const answer = await change(document, ink)
      if (typeof answer !== 'string') await change(document, { signature: null, signed_on_paper: false })
      return typeof answer === 'string' ? answer : 'signed'
    }
    const onPaper = { signed_on_paper: true, signed_at: '2026-10-14T16:00:00Z' }
    expect([await signs(INK), await signs(INK), await signs(onPaper), await signs(onPaper)]).toEqual(
      Array.from({ length: 4 }, () => 'signed'),
    )
    expect(await signs({ ...INK, signature: 'https://example.com/ink.png' })).toBe('A signature has to be drawn.')
    await changeLine({ unit_price: 0.02 })
    expect([await signs(INK), await signs({ ...INK, signed_at: now() }), await signs(onPaper)]).toEqual([
      other,
      other,
      other,
    ])
    // Somebody else signs for the new price. The first signature still doesn't count for it.
    expect([await signs({ signature: inkOf(2) }), await signs(INK)]).toEqual(['signed', other])
    await changeLine({ unit_price, note: 'for Pat' })
    expect(await signs({ ...INK, bill_to_name: 'Somebody else' })).toBe(other)
    expect([await signs(INK), await signs({ signed_on_paper: true })]).toEqual(['signed', 'signed'])
  })

  test('is compared by what is drawn, which the database reads from the pad’s images as any other reader does', async () => {
    // Long and short strokes, and speckles that repeat nothing.
    const opacity = Uint8Array.from({ length: 1040 * 300 }, (_, i) =>
      i < 90_000 ? 0 : i < 200_000 ? 255 * Number(i % 1040 < i / 1040) : (i * 7919) % 251,
    )
    const image = inkImage(opacity, 1040, 300)
    const [read] = await backend.sql<{ points: Buffer }>('select private.points($1) as points', [image])
    const packed = Buffer.from(image.split(',')[1]!, 'base64').subarray(81, -16)
    expect(read!.points.equals(inflateSync(packed))).toBe(true)
    const firstRow = read!.points.subarray(261 * 250, 261 * 251)
    const shades = Array.from({ length: 4 }, (_, x) => Math.round(opacity[250 * 1040 + x]! / 85))
    expect(firstRow[1]).toBe(shades.reduce((byte, shade) => byte * 4 + shade, 0))
  })

  test('stays with its call, and keeps its ink when it is voided', async () => {
    await change(at.invoice, INK)
    expect(await change(at.invoice, { visit_id: null })).toBe(
      'This document has been submitted, so its store, addresses and dates can no longer change.',
    )
    await change(at.invoice, { status: 'issued' })
    expect(await change(at.invoice, { status: 'void', signature: null })).toBe('A void document is never changed back.')
    expect(await change(at.invoice, { status: 'void' })).toMatchObject({ status: 'void', ...INK })
  })
})

describe('a store that was handed over', () => {
  const givenBy = async () =>
    (await backend.sql('select location_id from rn_stock_moves where invoice_id = $1', [at.invoice.id])).map(
      move => move.location_id,
    )

  test.each([
    ['is signed and issued by the new rep', [], [INK, { status: 'issued' }]],
    ['is issued unsigned', [], [{ status: 'issued' }]],
    // The exception: the store signed before it was handed over, so its goods came off the former van.
    ['was signed before', [INK], [{ status: 'issued' }]],
    [
      'bears a moment before it was raised',
      [],
      [{ ...INK, signed_at: '2020-01-01T00:00:00+00:00' }, { status: 'issued' }],
    ],
  ])('takes its goods off the right van when its draft %s', async (_, before, after) => {
    for (const values of before) await change(at.invoice, values)
    const { van, rep } = await handStoreOver()
    for (const values of after) expect(await change(at.invoice, values, rep)).toMatchObject(values)
    expect(await givenBy()).toEqual([before.length ? at.van.id : van.id])
  })

  test('had its goods off the former van where it signed without signal', async () => {
    await handStoreOver()
    await change(at.invoice, { ...INK, signed_at: '2026-10-14T16:00:00Z' }, admin)
    await change(at.invoice, { status: 'issued' }, admin)
    expect(await givenBy()).toEqual([at.van.id])
  })
})

describe('a week that was turned in', () => {
  const complete = { status: 'signed', doc_date: '2026-10-17' }
  const week = async (document: Row) =>
    (await backend.sql('select week_ending::text from rn_invoices where id = $1', [document.id]))[0]!.week_ending

  test('takes no more sales or money for paper: both go with the next one, whoever hands over', async () => {
    await turnIn(await aTerritory(backend, at.distributor_id), '2026-10-30')
    await change(at.slip, INK)
    await change(at.slip, { status: 'ordered' })
    await change(at.slip, complete)
    expect([await week(at.slip), (await pay()).week_ending]).toEqual(['2026-10-16', '2026-10-16'])

    await turnIn(at.territory, '2026-10-23')
    await change(at.invoice, { ...INK, signed_at: '2026-10-14T16:00:00Z' })
    await change(at.invoice, { status: 'ordered' })
    await change(at.invoice, { ...complete, delivered_at: '2026-10-14T16:01:00Z', week_ending: '2026-10-16' }, picker)
    expect([await week(at.invoice), (await pay()).week_ending]).toEqual(['2026-10-30', '2026-10-30'])
    // The slip was on the sheet, and stays there when it is signed again. Money on account comes too late for that sheet.
    await change(at.slip, { signature: null })
    await change(at.slip, { ...INK, status: 'signed' })
    expect([await week(at.slip), (await pay({ invoice_id: null })).week_ending]).toEqual(['2026-10-16', '2026-10-30'])
    // If another day closes the weeks by now, the sheet that ends nearest gets the money.
    const filed = ['2026-10-24', '2026-10-26', '2026-10-27']
    const booked = await Promise.all(filed.map(week_ending => pay({ invoice_id: null, week_ending })))
    expect(booked.map(({ week_ending }) => week_ending)).toEqual(['2026-10-30', '2026-10-30', '2026-10-27'])
  })

  test('money of a device whose clock runs ahead is booked today', async () => {
    const [today] = await backend.sql('select private.pay_week(private.today($1), $1)::text as week', [
      at.distributor_id,
    ])
    const ahead = { invoice_id: null, received_on: '2100-01-01', week_ending: '2100-01-01' }
    expect(await pay(ahead)).toMatchObject({ week_ending: today!.week })
  })

  test('a sheet that is only begun moves nothing', async () => {
    await aRow(backend, 'rn_week_checkins', {
      distributor_id: at.distributor_id,
      territory_id: at.territory.id,
      week_ending: '2026-10-16',
    })
    await change(at.invoice, { ...INK, status: 'issued' })
    expect(await change(at.invoice, complete)).toMatchObject({ week_ending: '2026-10-16' })
  })

  test('keeps its money, also when the store has gone to another territory; an admin puts it right', async () => {
    const turnedIn = 'This week has been turned in, so its money can no longer change.'
    const payment = await pay({ amount: 357.05, week_ending: '2026-10-09' })
    const later = await pay({ week_ending: '2026-10-23' })
    // The second sheet is turned in for two weeks.
    for (const week of ['2026-10-02', '2026-10-16']) await turnIn(at.territory, week)
    expect([await restate(payment, { amount: 1 }), await remove(at.invoice)]).toEqual([
      turnedIn,
      'Its payment of the week ending 10/16/2026 is turned in. Reopen that week under Check-in first, or have a distributor admin reopen it.',
    ])
    const { rep, south } = await handStoreOver()
    expect([await restate(payment, { amount: 1 }, rep), await restate(later, { amount: 99 }, rep)]).toEqual([
      turnedIn,
      expect.objectContaining({ amount: 99 }),
    ])
    // The store's second payment is on the sheet of its new territory, and that is turned in now, too.
    await turnIn(south, '2026-10-23')
    expect(await restate(later, { amount: 1 }, rep)).toBe(turnedIn)
    expect(await restate(payment, { amount: 375.05 }, admin)).toMatchObject({ amount: 375.05, received_by: admin.id })

    // The payment can still go to the document that replaces the first one, if its amount stays.
    await change(at.invoice, { status: 'issued' }, rep)
    await change(at.invoice, { status: 'void' }, rep)
    expect(await restate(payment, { invoice_id: at.slip.id, amount: 1 }, rep)).toBe(turnedIn)
    expect(await restate(payment, { invoice_id: at.slip.id }, rep)).toMatchObject({
      invoice_id: at.slip.id,
      amount: 375.05,
      received_by: admin.id,
      week_ending: '2026-10-09',
    })
    // The payment was taken on the first document, so the second one can still be deleted.
    expect(await remove(at.slip, rep)).toMatchObject({ id: at.slip.id })
  })
})

describe('what belongs to another store', () => {
  test('takes no payment, carries no document, and its short pick stands', async () => {
    const { id: theirs } = (await handStoreOver()) && at.store
    const mine = await aStore(backend, at.territory)
    expect(await pay({ account_id: mine.id })).toBe('This payment names a document that its store does not have.')
    expect(await pay({ account_id: theirs })).toBe('That store is outside your reach.')

    const counted = await aRow(backend, 'rn_visit_lines', {
      distributor_id: at.distributor_id,
      visit_id: at.call.id,
      part_no: 'short',
      ordered: 9,
      delivered: 4,
    })
    const second = await aStore(backend, at.territory)
    const call = await aCall(backend, second)
    const head = { distributor_id: at.distributor_id, account_id: mine.id, kind: 'product' }
    const raise = (visit_id: string | null) =>
      said(
        rows(at.rep, 'rn_invoices')
          .insert({ ...head, visit_id })
          .select(),
      )
    expect(await raise(call.id)).toBe('That visit belongs to another store.')
    const draft = await raise(null)
    expect(await change(draft, { visit_id: call.id })).toBe('That visit belongs to another store.')
    expect(await change(draft, { visit_id: call.id, account_id: second.id })).toMatchObject({ visit_id: call.id })
    expect(await change(draft, { account_id: mine.id })).toMatchObject({ visit_id: null })

    const { distributor_id } = at
    const names = { distributor_id, invoice_id: draft.id, visit_line_id: counted.id, part_no: 'short', qty: 1 }
    expect(await said(rows(at.rep, 'rn_invoice_lines').insert(names).select())).toMatchObject(names)
    expect(await backend.sql('select delivered::float from rn_visit_lines where id = $1', [counted.id])).toEqual([
      { delivered: 4 },
    ])
  })
})

describe('a pull', () => {
  const shown = () => [{ id: line.id, part_no: line.part_no, qty: Number(line.qty) }]
  const pull = (pulled_lines?: Row[], by = picker) => change(at.invoice, { pulled_by: by.id, pulled_lines }, by)
  const goods = 'The warehouse has pulled this delivery, so its lines can no longer change.'
  beforeEach(() => change(at.invoice, { status: 'ordered' }))

  test('stands for the lines that were seen, or not at all', async () => {
    const seen = shown()
    await changeLine({ qty: 9 })
    expect([await pull(seen), await pull([]), await pull([...shown(), ...seen])]).toEqual(Array(3).fill(undefined))
    expect(await pull([{ ...seen[0], qty: 9 }])).toMatchObject({
      pulled_by: picker.id,
      pulled_lines: [{ id: line.id, qty: 9 }],
    })
    const back = await change(at.invoice, { pulled_by: null }, picker)
    expect(back).toMatchObject({ pulled_by: null, pulled_lines: null })
    // Pages of earlier versions don't name the lines that somebody has seen.
    expect(await pull()).toMatchObject({ pulled_by: picker.id, pulled_lines: null })
  })

  test('fixes the lines for everybody else: they only go down, and once the goods are with the store not even that', async () => {
    await pull(shown())
    const { distributor_id } = at
    const added = { distributor_id, invoice_id: at.invoice.id, part_no: 'Z', qty: 1 }
    expect([
      await changeLine({ qty: 9 }),
      await changeLine({ qty: 9 }, admin),
      await changeLine({ unit_price: 1 }, admin),
      await said(rows(at.rep, 'rn_invoice_lines').insert(added).select()),
      await said(rows(at.rep, 'rn_invoice_lines').delete().eq('id', line.id).select()),
    ]).toEqual([goods, 'A short pick only goes down.', goods, goods, goods])
    expect(await changeLine({ qty: 5, qty_asked: 6 }, admin)).toMatchObject({ qty: 5 })
    expect(await changeLine({ note: 'rear door' })).toMatchObject({ note: 'rear door' })
    await change(at.invoice, { ...INK, status: 'signed' })
    await change(at.invoice, { signature: null })
    expect(await changeLine({ qty: 6 })).toBe(
      'This document has been issued and its stock has moved. Void it and raise it again to change a line.',
    )
  })

  test('the ink and the handover are a driver’s also where money is kept from drivers, and the delivery is taxed', async () => {
    const { distributor_id, invoice } = at
    await aGrant(backend, distributor_id, 'driver', 'pull_orders', 'deliver')
    await backend.sql('update rn_distributor_settings set drivers_see_prices = false where distributor_id = $1', [
      distributor_id,
    ])
    await backend.sql('update rn_invoices set tax_amount = 3 where id = $1', [invoice.id])
    const driver = await backend.login({ role: 'driver', distributor_id })
    const queue = () => driver.client.from('rn_delivery_queue')
    const write = (values: Row) =>
      said(
        queue().update(values).eq('id', invoice.id).eq('status', 'ordered').select('pulled_by, customer_po, pulled_at'),
      )
    const mark = async () => (await queue().select('mark').eq('id', invoice.id).single()).data!.mark as string
    const sign = async (more: Row) =>
      (await driver.client.rpc('rn_sign', { p_docs: [{ id: invoice.id, mark: await mark() }], ...more }).throwOnError())
        .data

    expect(await write({ pulled_by: picker.id })).toBe('This can only be recorded under your own login.')
    expect(await write({ pulled_by: driver.id, pulled_lines: [{ ...shown()[0], qty: 99 }] })).toBeUndefined()
    expect(await write({ pulled_by: driver.id, pulled_lines: shown() })).toMatchObject({
      pulled_by: driver.id,
      pulled_at: expect.any(String),
    })
    expect(await write({ customer_po: '7' })).toMatchObject({ customer_po: '7' })
    expect(await write({ status: 'signed' })).toMatch(/^permission denied/)

    const inked = await sign({ p_ink: { ...INK, ink_id: randomUUID(), signed_at: now() } })
    expect(inked).toMatchObject({ moved: [], paper: { doc: { received_by: 'Pat', tax_amount: null }, lines: [] } })
    const submit = { delivered_at: now(), delivered_by: driver.id, doc_date: '2026-10-14', week_ending: '2026-10-16' }
    expect(await sign({ p_submit: submit })).toMatchObject({
      moved: [],
      paper: { doc: { status: 'signed', tax_amount: null } },
    })
    expect(await rows(at.rep, 'rn_invoices').select('status, tax_amount').eq('id', invoice.id).single()).toMatchObject({
      data: { status: 'signed', tax_amount: 3 },
    })
  })

  test('and a change of its lines at the same moment: one of them is refused', async () => {
    for (let round = 0; round < 10; round++) {
      await change(at.invoice, { pulled_by: null }, picker)
      const before = (await backend.sql('select qty::float from rn_invoice_lines where id = $1', [line.id]))[0]!.qty
      const [pulled, changed] = await Promise.all([
        pull([{ ...shown()[0], qty: before }]),
        changeLine({ qty: before + 1 }),
      ])
      expect([!!pulled, typeof changed === 'object'].filter(Boolean)).toHaveLength(1)
    }
  })
})
