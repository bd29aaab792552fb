import { describe, expect, test } from 'vitest'
import { dateCell, paidCell } from '../../public/checkin/cells.ts'
import { money, qtyTxt, sum } from '../../public/checkin/figures.ts'
import { oemRows } from '../../public/checkin/oem/rows.ts'
import type { Call, Doc, DocLine, Payment, PeriodReading } from '../../public/checkin/period/reading.ts'
import { unreadWords } from '../../public/checkin/period/reading.ts'
import { adpOf, cashOf, paymentsOf, roasOf } from '../../public/checkin/period/sums.ts'
import { salesRows } from '../../public/checkin/sales/rows.ts'
import type { Sheet } from '../../public/checkin/state.ts'
import { nameOnSheet, periodSub } from '../../public/checkin/words.ts'
import type { SheetPayout } from '../../public/session/index.ts'

process.env.TZ = 'America/Denver'

const accts = new Map([
  ['alder', 'Alder Ford'],
  ['birch', 'Birch Auto'],
  ['cedar', 'Cedar Kia'],
  ['own', 'North Throw-away'],
])
const internal = new Map([['own', 'writeoff']])

/** A document that was signed and handed over on the day of its call. */
const doc = (id: string, account_id: string, values: Partial<Doc> = {}): Doc => ({
  id,
  account_id,
  visit_id: `call ${account_id}`,
  kind: 'product',
  status: 'signed',
  doc_date: '2026-09-28',
  week_ending: '2026-10-02',
  document_no: id,
  created_at: '2026-09-28T15:00:00Z',
  signed_at: '2026-09-28T15:05:00Z',
  signed_on_paper: false,
  delivered_at: '2026-09-28T15:06:00Z',
  voided_at: null,
  ...values,
})
const line = (
  invoice_id: string,
  net_amount: number,
  incentive_amount = 0,
  values: Partial<DocLine> = {},
): DocLine => ({
  id: `${invoice_id} ${net_amount}`,
  invoice_id,
  week_ending: '2026-10-02',
  part_no: 'A',
  description: null,
  product_id: 'a',
  qty: 1,
  net_amount,
  incentive_amount,
  amount: sum([net_amount, incentive_amount]),
  ...values,
})
const call = (account_id: string, values: Partial<Call> = {}): Call => ({
  id: `call ${account_id}`,
  account_id,
  account_name: null,
  visit_date: '2026-09-28',
  week_ending: '2026-10-02',
  status: 'complete',
  created_at: '2026-09-28T14:00:00Z',
  outcome: null,
  outcome_reason: null,
  ...values,
})
const payout = (
  account_id: string,
  paid: number,
  payout_type: string | null = 'Spiff',
  method: string | null = 'card',
): SheetPayout => ({ account_id, paid, payout_type, method, week_ending: '2026-10-02' }) as SheetPayout
const payment = (values: Partial<Payment>) =>
  ({
    account_id: 'alder',
    invoice_id: null,
    method: 'check',
    amount: 25,
    reference: null,
    received_on: '2026-09-28',
    ...values,
  }) as Payment

/** A reading of these documents; those that are not signed are not completed. */
const reading = (values: Partial<PeriodReading> & { docs?: Doc[] }): PeriodReading => ({
  allInv: values.docs ?? [],
  done: (values.docs ?? []).filter(({ signed_at }) => signed_at),
  lines: [],
  spiff: [],
  pays: [],
  earlier: [],
  agree: [],
  machines: [],
  visits: [],
  terms: [],
  lost: [],
  oemList: new Map(),
  oemPrice: new Map(),
  oemHidden: new Set<string>(),
  unread: [],
  ...values,
})
const sold = (values: Parameters<typeof reading>[0]) => salesRows(reading(values), accts, internal)

describe('sales, a row a call', () => {
  test('an invoice and a credit memo of one call stand on one row, and its last payment on it', () => {
    const { rows } = sold({
      docs: [
        doc('1', 'alder'),
        doc('2', 'alder', { kind: 'credit', delivered_at: '2026-09-30T03:30:00Z', document_no: null }),
      ],
      lines: [line('1', 720, 80), line('2', -20.1, -2.2)],
      pays: [
        payment({ invoice_id: '1', reference: '1107' }),
        payment({ invoice_id: '1', method: 'cash' }),
        payment({ invoice_id: null, method: 'card' }),
      ],
      visits: [call('alder')],
    })
    expect(rows).toEqual([
      {
        acct: 'Alder Ford',
        account_id: 'alder',
        date: '2026-09-28',
        at: '2026-09-28T15:06:00Z',
        called: '2026-09-28',
        docs: [
          { no: '1', id: '1' },
          { no: '09/28/2026', id: '2' },
        ],
        net: 699.9,
        inc: 77.8,
        amt: 777.7,
        pay: 'cash',
      },
    ])
  })

  test('a row has the day on which its paper was handed over, with its call or without', () => {
    const late = { delivered_at: '2026-10-01T03:30:00Z' }
    const { rows } = sold({
      docs: [
        doc('1', 'alder', late),
        doc('2', 'birch', { ...late, visit_id: 'call of another week' }),
        doc('3', 'birch', { visit_id: null }),
      ],
      lines: [line('1', 5), line('2', 5), line('3', 5)],
      earlier: [payment({ invoice_id: '1', reference: '77' })],
      visits: [call('alder')],
    })
    expect(rows.map(({ acct, date, called, pay }) => [acct, date, called, pay])).toEqual([
      ['Birch Auto', '2026-09-28', null, 'Net 30'],
      ['Alder Ford', '2026-09-30', '2026-09-28', 'check · 77'],
      ['Birch Auto', '2026-09-30', null, 'Net 30'],
    ])
  })

  test('what was not paid says until when it may wait, and that it may not where the store pays with its paper', () => {
    const store = (account_id: string, terms: string | null, pay_method: string | null = null) => ({
      account_id,
      terms,
      pay_method,
    })
    const stores = [
      store('alder', 'Check'),
      store('birch', 'Net 15'),
      store('cedar', null, 'cash'),
      store('gone', 'COD'),
    ]
    const docs = ['alder', 'birch', 'cedar', 'gone', 'elm', 'paid'].map(id =>
      doc(id, id === 'paid' ? 'gone' : id, { visit_id: null }),
    )
    const pays = [payment({ invoice_id: 'paid', reference: '7' })]
    const { rows } = sold({ docs, pays, terms: stores })
    expect(new Map(rows.map(({ docs: [own], pay }) => [own!.id, pay]))).toEqual(
      new Map([
        ['alder', 'unpaid'],
        ['birch', 'Net 15'],
        ['cedar', 'unpaid'],
        ['gone', 'unpaid'],
        ['elm', 'Net 30'],
        ['paid', 'check · 7'],
      ]),
    )
  })

  test('calls without paper are only counted, but the first of an account that was paid incentive', () => {
    const { rows, called, quiet, paidShown, paidOemShown, orphanPaid } = sold({
      docs: [doc('1', 'alder'), doc('2', 'birch', { kind: 'credit' })],
      lines: [line('1', 0.1), line('1', 0.2), line('1', -0.3), line('2', -9)],
      visits: [
        call('alder'),
        call('birch'),
        call('cedar', { visit_date: '2026-09-30' }),
        call('cedar', { id: 'first' }),
      ],
      spiff: [payout('gone', 4), payout('gone', 1, 'Ford'), payout('cedar', 12.5, null), payout('nothing', 0)],
    })
    expect(rows.map(({ acct, date, amt }) => [acct, date, amt])).toEqual([
      ['Cedar Kia', '2026-09-28', 0],
      ['Alder Ford', '2026-09-28', 0],
      ['Birch Auto', '2026-09-28', -9],
    ])
    expect([called, quiet, paidShown, paidOemShown, orphanPaid]).toEqual([4, 1, 0, 12.5, [['gone', 5]]])
  })

  test('what went to a throw-away account is named and no sale', () => {
    const {
      rows,
      called,
      notCounted,
      internal: own,
    } = sold({
      docs: [
        doc('1', 'own'),
        doc('2', 'alder'),
        doc('3', 'alder', { signed_at: null }),
        doc('4', 'alder', { signed_at: null, voided_at: '2026-09-28' }),
      ],
      lines: [line('1', 36, 4), line('2', 8)],
      visits: [call('own'), call('own', { id: 'again' }), call('alder')],
    })
    expect([rows.map(({ amt }) => amt), called, notCounted]).toEqual([[8], 1, 1])
    expect(own).toEqual({
      docs: 1,
      amt: 40,
      net: 36,
      calls: 2,
      by: new Map([['North Throw-away', { amt: 40, net: 36 }]]),
    })
  })

  test('rows of one day stand by their time, those without one last, and the name decides the rest', () => {
    const at = (account: string, created_at: string | null) => call(account, { created_at: created_at! })
    const { rows } = sold({
      visits: [
        at('cedar', null),
        at('birch', '2026-09-28T15:00:00Z'),
        at('alder', '2026-09-28T15:00:00Z'),
        call('alder', { id: 'x', account_id: 'else', account_name: 'Elm' }),
      ],
      spiff: ['alder', 'birch', 'cedar', 'else'].map(account => payout(account, 1)),
    })
    expect(rows.map(({ acct }) => acct)).toEqual(['Elm', 'Alder Ford', 'Birch Auto', 'Cedar Kia'])
  })
})

test('a slip is worth what the catalogue says, and names the lines without a price', () => {
  const slip = { kind: 'oem', visit_id: null }
  const price = (product_id: string, amount: number | null) =>
    [
      `list|${product_id}`,
      [{ price_list_id: 'list', product_id, price: amount, incentive: 9, effective_from: '2026-01-01' }],
    ] as const
  const d = reading({
    docs: [doc('1', 'alder', { ...slip, visit_id: 'call alder' }), doc('2', 'birch', slip), doc('3', 'alder')],
    lines: [
      line('1', 0, 1.5, { qty: 6 }),
      line('1', 0, 0, { qty: 0.5, product_id: 'b', part_no: 'B' }),
      line('1', 0, 0, { product_id: null, part_no: '', description: 'Hose' }),
      line('2', 0, 0, { qty: 2 }),
      line('3', 99),
    ],
    visits: [call('alder', { visit_date: '2026-09-27' })],
    oemList: new Map([['alder', 'list']]),
    oemPrice: new Map([price('a', 10), price('b', null)]),
  })
  const slips = oemRows(d, accts)
  expect(slips.rows.map(({ acct, called, qty, val, inc, blind }) => [acct, called, qty, val, inc, blind])).toEqual([
    ['Alder Ford', '2026-09-27', 7.5, 60, 1.5, ['B', 'Hose']],
    ['Birch Auto', null, 2, 0, 0, ['A']],
  ])
  expect([slips.val, slips.inc, slips.qty, slips.blind]).toEqual([60, 1.5, 9.5, ['B', 'Hose', 'A']])
  expect(oemRows({ ...d, unread: ['oemPrice'] }, accts).blind).toEqual([])
  // If this login can't read the prices, nobody can say that they are missing.
  const hidden = oemRows({ ...d, oemHidden: new Set(['list']) }, accts)
  expect([hidden.isHidden, hidden.blind]).toEqual([true, ['A']])
})

test('payments stand by their day and name, each with what it was paid against', () => {
  const pays = [
    payment({ account_id: 'birch', invoice_id: '1' }),
    payment({ account_id: 'alder', invoice_id: 'old', docNo: 'N-7' }),
    payment({ invoice_id: 'unread' }),
    payment({ account_id: 'nobody', received_on: '2026-09-27' }),
    payment({ account_id: 'cedar', invoice_id: 'gone', docGone: true }),
  ]
  const d = reading({ docs: [doc('1', 'birch', { signed_at: null })], pays })
  expect(paymentsOf(d, accts).map(({ who, doc: against, roa, gone }) => [who, against, roa, gone])).toEqual([
    ['(unknown)', null, true, false],
    ['Alder Ford', 'N-7', false, false],
    ['Alder Ford', 'invoice', false, false],
    ['Birch Auto', '1', false, false],
    ['Cedar Kia', 'document deleted', false, true],
  ])
  expect(roasOf(d)).toEqual([pays[3]])
})

test('only cash goes through the rep’s own pocket', () => {
  const d = {
    spiff: [
      payout('a', 88.5, 'Spiff', 'cash'),
      payout('a', 200.1),
      payout('b', 0.2, 'Ford', 'check'),
      payout('b', 1, null, null),
    ],
  }
  expect([cashOf(d), adpOf(d)]).toEqual([88.5, 201.3])
})

test('money to the cent, quantities as short as they are', () => {
  expect([-1234.5, 1.005, 0.1 + 0.2 - 0.3, -0.001, '2.5', null, 1_234_567.891].map(money)).toEqual([
    '-$1,234.50',
    '$1.01',
    '$0.00',
    '$0.00',
    '$2.50',
    '$0.00',
    '$1,234,567.89',
  ])
  expect([3, 0.5, 0.16666, '2.000'].map(qtyTxt)).toEqual(['3', '0.5', '0.167', '2'])
})

test('cells say a second thing only when there is one', () => {
  const text = (cell: ReturnType<typeof paidCell>) =>
    (typeof cell === 'string' ? cell : cell.markup).replace(/<small>/g, ' / ').replace(/<[^>]+>/g, '')
  expect([paidCell(0, undefined), paidCell(5, 0), paidCell(undefined, 7)].map(text)).toEqual([
    '',
    '$5.00',
    '$0.00 / + $7.00 OEM',
  ])
  expect([null, '2026-09-28', '2026-09-30'].map(called => text(dateCell({ date: '2026-09-30', called })))).toEqual([
    '09/30/2026',
    '09/30/2026 / called 09/28/2026',
    '09/30/2026',
  ])
})

test('a sheet is theirs who turned it in, and whoever has no name yet goes by the login', () => {
  const ME = { name: null, email: 'eva@north.example' }
  const turnedIn = { submitted_at: '2026-10-02', submitted_name: 'Rae Lund' } as Sheet
  expect([nameOnSheet({ SHEET: null, ME }), nameOnSheet({ SHEET: turnedIn, ME })]).toEqual(['eva', 'Rae Lund'])
})

test('what the sheet covers, and what of it could not be read', () => {
  const period = { start: '2026-09-19', end: '2026-10-02', weeks: 2, list: [], open: true, startKnown: true }
  const says = (values: object) => periodSub({ ...period, ...values }, '2026-10-02').markup.replace(/<[^>]+>/g, '')
  expect(says({})).toBe('Open — 2 weeks ending 10/02/2026 (09/19/2026 – 10/02/2026)')
  expect(says({ weeks: 1 })).toBe(
    'Open — week ending 10/02/2026 (open — it moves to the next week end if nothing is submitted)',
  )
  expect(says({ weeks: 1, open: false })).toBe('Week ending 10/02/2026')
  expect(says({ weeks: 1, startKnown: false })).toContain(
    '10/02/2026 · the first period begins after this week, so this',
  )
  expect(says({ weeks: 1, startKnown: false, open: false })).toBe('Week ending 10/02/2026')
  expect(unreadWords([])).toBe('')
  expect(unreadWords(['allInv', 'items', 'lines', 'pays'])).toBe(
    'Could not read the documents, the lines of the documents and the payments, so these ' +
      'figures are short. Could not read this week’s receipts, so the sheet can’t be saved yet.',
  )
})
