import { beforeEach, describe, expect, test, vi } from 'vitest'
import { discard, unsavedKeys } from '../../public/accounts/incentives/draft.ts'
import { reportNote } from '../../public/accounts/incentives/grids.ts'
import { headingOf, sortColumns } from '../../public/accounts/incentives/headings.ts'
import { oemBrand } from '../../public/accounts/incentives/makers.ts'
import { chosenColumns, proposeColumns, type ShelfPart } from '../../public/accounts/incentives/propose.ts'
import {
  boxKeys,
  colMethod,
  countKey,
  figure,
  forgetAccount,
  heldCounts,
  rosterPeople,
  savedLines,
  shareKey,
  spiff,
  type Column,
  type Line,
  type Rate,
  type Run,
} from '../../public/accounts/incentives/state.ts'
import { linesToPay } from '../../public/accounts/incentives/save/lines.ts'
import { allocated, groupPots, totalsOf } from '../../public/accounts/incentives/totals.ts'
import { fillBoxes, textsOf, typeIn, weekNotes } from '../../public/accounts/incentives/week.ts'
import { page, type Employee, type Settings } from '../../public/accounts/state.ts'
import { isInPot, potCollected } from '../../public/session/index.ts'
import type { Markup } from '../../public/theme/index.ts'

vi.hoisted(() => {
  vi.stubGlobal('location', new URL('http://localhost/'))
  vi.stubGlobal('addEventListener', () => {})
})
vi.mock('../../public/page/client.ts', () => ({ client: null }))

const person = (id: string, kind: string, values: Partial<Employee> = {}) =>
  ({ id, kind, name: id, retired_at: null, ...values }) as Employee
const column = (id: string, rate: number, values: Partial<Column> = {}) =>
  ({
    id,
    staff_group: 'technician',
    rate,
    kind: 'incentive',
    payout_type: 'Spiff',
    ord: 0,
    created_at: '',
    ...values,
  }) as Column
const worth = (colour: string, unit_value: number, values: Partial<Rate> = {}) =>
  ({ kind: 'token', colour, unit_value, account_id: null, method: 'cash', funded_by: 'account', ...values }) as Rate
const line = (employee_id: string | null, column_id: string | null, values: Partial<Line> = {}) =>
  ({
    run_id: 'run',
    employee_id,
    column_id,
    staff_group: 'technician',
    payee_name: employee_id,
    qty: 1,
    paid: 5,
    ...values,
  }) as Line

const black = column('black', 0.5, { kind: 'token', colour: 'black' })
const red = column('red', 1, { kind: 'token', colour: 'red', payout_type: 'Ford' })
const flush = column('flush', 5)

/** One store, its people, and what it pays them. */
function store(settings: Partial<Settings> = {}, people = [person('Bo', 'technician'), person('Pat', 'parts')]): void {
  forgetAccount()
  Object.assign(spiff, { FOR: 'store', SHOWN_WEEK: '2026-10-09', RUNS: [{ id: 'run' } as Run] })
  page.SETTINGS = new Map([['store', settings as Settings]])
  page.EMPLOYEES = new Map([['store', people]])
  spiff.RATES = [worth('black', 0.5), worth('red', 1, { method: 'card', funded_by: 'oem' })]
  spiff.COLS = { advisor: [], technician: [black, flush, red] }
  rosterPeople()
}
beforeEach(() => store())

describe('what a grid could be built from', () => {
  const on = (
    part_no: string,
    rates: [number | null, number | null],
    values: Partial<ShelfPart['product']> | null = {},
  ) =>
    ({
      line: { part_no, active: true, advisor_incentive: rates[0], tech_incentive: rates[1] },
      product: values && { id: part_no, part_no, description: null, oem: null, ...values },
    }) as ShelfPart
  const values = [worth('black', 0.5), worth('orange', 0.25), worth('red', 1)]
  const named = (shelf: ShelfPart[], shape: 'service' | 'band') =>
    chosenColumns(proposeColumns(shelf, values), { advisor: shape, technician: shape }).map(
      ({ staff_group, label, product_id, rate, payout_type, ord }) =>
        [staff_group[0], ord, label ?? product_id, rate, payout_type].join(' '),
    )
  const tokens = ['t 0 BLK/PLT 0.5 Spiff', 't 1 ORG/GRN 0.25 Spiff']

  test('a column a service or one an amount, where a maker’s money stands apart', () => {
    const shelf = [on('A', [null, 5]), on('B', [2, 5], { oem: 'Motorcraft' }), on('C', [0, 5])]
    const ford = 't 2 Ford tok 1 Ford'
    expect(named(shelf, 'service')).toEqual([
      'a 0 B 2 Ford',
      ...tokens,
      ford,
      't 3 A 5 Spiff',
      't 4 B 5 Ford',
      't 5 C 5 Spiff',
    ])
    expect(named(shelf, 'band')).toEqual([
      'a 0 $2.00 Ford 2 Ford',
      ...tokens,
      ford,
      't 3 $5.00 5 Spiff',
      't 4 $5.00 Ford 5 Ford',
    ])
  })

  test('parts that the catalogue lacks share a column where the database could not tell them apart', () => {
    expect(named([on('X', [null, 5], null), on('Y', [null, 5], null)], 'service')).toEqual([...tokens, 't 2  5 Spiff'])
  })

  test('nothing off the route, nothing at no rate, and no token without a value', () => {
    const gone = on('A', [5, 5])
    gone.line.active = false
    const { offers, tokens: offered } = proposeColumns([gone, on('B', [null, -1])], [])
    expect([offers.advisor, offers.technician, offered]).toEqual([
      { service: [], band: [] },
      { service: [], band: [] },
      [],
    ])
  })
})

test('columns stand by who pays for them, tokens first, and are named by the store’s own word for the service', () => {
  const all = [
    red,
    column('gm', 2, { payout_type: 'GM', ord: 0 }),
    column('b', 2, { ord: 2 }),
    column('a', 1, { ord: 1, payout_type: 'OEM' }),
    black,
  ]
  expect(sortColumns(all).map(({ id }) => id)).toEqual(['black', 'a', 'b', 'red', 'gm'])
  spiff.SERVICE_LABEL.set('p', 'Transmission flush')
  expect([{ ...flush, product_id: 'p' }, black, all[1]!, { ...flush, label: 'Mine' }, flush].map(headingOf)).toEqual([
    'Transmission f',
    'BLA',
    '$2.00 GM',
    'Mine',
    '$5.00',
  ])
  spiff.SERVICE_LABEL.set('q', 'Transmission fluid')
  spiff.COLS.technician = ['p', 'q'].map(product_id => column(product_id, 1, { product_id, staff_group: 'technician' }))
  expect(spiff.COLS.technician.map(headingOf)).toEqual(['Transmission flush', 'Transmission fluid'])
  expect(['Motorcraft', 'ACDelco', ' Mopar ', '', null].map(oemBrand)).toEqual([
    'Ford',
    'GM',
    'Mopar',
    'Spiff',
    'Spiff',
  ])
})

describe('what an entry pays', () => {
  const count = (counts: Record<string, string>) => {
    for (const [id, text] of Object.entries(counts)) spiff.COUNTS.set(countKey('Bo', id), text)
    return totalsOf('technician')
  }

  test('tokens in cash, services by card; a maker’s tokens draw on what it has paid in', () => {
    const totals = count({ black: '10', flush: '2' })
    expect([totals.total, totals.cash]).toEqual([15, 5])
    // A commission report has no tokens.
    spiff.DMS_SAID.set('Bo', 10)
    const { markup } = reportNote('technician', 'Bo', totals.rows[0]!.amounts) as Markup
    expect(markup).toContain('Agrees with the report')
    expect(groupPots('technician', totals)).toEqual({ spiff: 10, oem: 0 })
    expect(groupPots('technician', count({ black: '0', flush: 'abc', red: '4' }))).toEqual({ spiff: 0, oem: -4 })
  })

  test('a key asks for one person anew and comes to the same', () => {
    store({}, [person('Bo', 'technician'), person('Cy', 'technician')])
    spiff.COUNTS.set(countKey('Cy', 'flush'), '2.5')
    const before = totalsOf('technician')
    spiff.COUNTS.set(countKey('Bo', 'flush'), '1')
    expect(totalsOf('technician', 'Bo', before)).toEqual(totalsOf('technician'))
    expect(totalsOf('technician', 'Bo', before).total).toBe(17.5)
  })

  test('half a service each comes to what a save pays for it, to the cent', () => {
    store({}, [person('Bo', 'technician'), person('Cy', 'technician')])
    spiff.COLS.technician = [column('flush', 2.25)]
    for (const id of ['Bo', 'Cy']) spiff.COUNTS.set(countKey(id, 'flush'), '0.5')
    expect(linesToPay().map(({ paid }) => paid)).toEqual([1.13, 1.13])
    expect(totalsOf('technician').total).toBe(2.26)
  })

  test('the store’s own choice decides how a group is paid, and the store’s own value what a token is worth', () => {
    expect([black, red, flush].map(one => colMethod(one, 'technician'))).toEqual(['cash', 'card', 'card'])
    spiff.RATES.push(worth('black', 1, { account_id: 'store', method: 'card' }))
    expect(colMethod(black, 'technician')).toBe('card')
    store({ spiff_pay_technician: 'cash' })
    expect([black, red, flush].map(one => colMethod(one, 'technician'))).toEqual(['cash', 'cash', 'cash'])
  })

  test('parts people are given dollars', () => {
    spiff.COUNTS.set(shareKey('Pat', 'spiff'), '60.10').set(shareKey('Pat', 'oem'), '.205')
    expect(allocated()).toEqual({ spiff: 60.1, oem: 0.21 })
    expect(['$1,250.50', '1,250,000', '12,50', '-3', '.5', '2.5 h', 'abc', ''].map(figure)).toEqual([
      1250.5, 1_250_000, 12.5, -3, 0.5, 0, 0, 0,
    ])
    expect(['2 1/2', '1/2', '1/0', '$ 1 250'].map(figure)).toEqual([2.5, 0.5, 0, 1250])
  })
})

test('the pot counts an OEM slip apart, a credit memo against it, and what was paid out before not at all', () => {
  const document = (kind: string, inc: number, outside = false) => ({ kind, inc, outside })
  const docs = [document('product', 100), document('credit', -20), document('oem', 3), document('product', 50, true)]
  expect(potCollected(docs)).toEqual({ spiff: 80, oem: 3, docs: 3, outside: 50, outsideN: 1 })
  const states = ['draft', 'ordered', 'issued', 'signed', 'void']
  expect(states.filter(status => isInPot({ status }))).toEqual(['ordered', 'issued', 'signed'])
})

describe('a saved week', () => {
  test('fills the boxes; lines of one cell add up, and shares are amounts', () => {
    const texts = textsOf([
      line('Bo', 'flush', { qty: 0.1 }),
      line('Bo', 'flush', { qty: 0.2 }),
      line('Pat', null, { staff_group: 'parts', funded_by: 'oem', paid: 12.5 }),
      line('Bo', null, { paid_for: 'total' }),
      line(null, null, { staff_group: null, payee_is_store: true, paid: 40 }),
    ])
    expect([...texts]).toEqual([
      ['Bo|flush', '0.3'],
      ['Pat|part:oem', '12.50'],
      ['rebate', '40.00'],
    ])
  })

  test('whatever no box shows is kept and named: a column that is gone, somebody who is gone, another run', () => {
    spiff.IS_CHOSEN = true
    spiff.LINES = [
      line('Bo', 'flush'),
      line('Bo', 'gone', { paid: 12 }),
      line('Al', 'flush', { paid: 1 }),
      line('Cy', 'flush', { run_id: 'older', payee_name: 'Cy Dunn', paid: 15 }),
    ]
    expect(savedLines().shown).toEqual([spiff.LINES[0]])
    const kept =
      '2 lines from an earlier save ($13.00) cannot be shown in the grid — they are still on the payout list and saving keeps them.'
    expect(weekNotes()).toEqual([kept])
    spiff.RUNS.push({ id: 'older' } as Run)
    expect(weekNotes()).toEqual([
      '2 separate runs exist for this week — the payout list adds them together. Editing the most recent one. Paid on the others: Cy Dunn $15.00.',
      kept,
    ])
    store({ spiff_mode: 'rebate' })
    expect(boxKeys()).toEqual(['rebate'])
  })

  test('keeps the rate of each count, and how it was paid, until somebody changes it or asks for today’s', () => {
    spiff.SHOWN_WEEK = '2099-10-09'
    const lines = [line('Bo', 'flush', { method: 'card' }), line('Bo', 'black', { qty: 2, paid: 1, method: 'cash' })]
    const take = () => fillBoxes({ runs: spiff.RUNS, lines, claim_week: null })
    const told = () => weekNotes().map(note => (note as Markup).markup.split('.\n')[0])
    const paid = () => {
      const { total, cash, columns } = totalsOf('technician')
      return [total, cash, columns.map(({ money }) => money)]
    }
    take()
    spiff.COLUMNS = spiff.COLS.technician
    expect([told(), paid()]).toEqual([[], [6, 1, [1, 5, 0]]])
    spiff.COLUMNS = spiff.COLS.technician = [black, { ...flush, rate: 6 }]
    expect(told()).toEqual([
      '1 count is paid by the settings from when it was saved ($5.00; today’s come to $6.00). Only what you type now is paid as set today',
    ])
    page.SETTINGS.set('store', { spiff_pay_technician: 'card' } as Settings)
    expect(told()).toEqual([
      expect.stringContaining('2 counts are paid by the settings from when they were saved ($6.00'),
    ])
    expect(paid()).toEqual([6, 1, [1, 5]])
    spiff.COUNTS.set('Bo|flush', '2')
    expect(paid()).toEqual([13, 1, [1, 12]])
    spiff.COUNTS.set('Bo|flush', '1.0')
    expect(paid()).toEqual([6, 1, [1, 5]])
    // Somebody has typed the same figure again, so it is paid as set today.
    typeIn('Bo|flush', '1')
    expect([paid(), unsavedKeys()]).toEqual([[7, 1, [1, 6]], ['Bo|flush']])
    discard()
    expect([paid(), unsavedKeys()]).toEqual([[6, 1, [1, 5]], []])
    spiff.ANEW = true
    expect([told(), paid()]).toEqual([[], [7, 0, [1, 6]]])
    // Counts that were paid out in cash already are corrected in the same way.
    take()
    spiff.SHOWN_WEEK = '2000-10-06'
    spiff.COUNTS.set('Bo|black', '4')
    expect(paid()).toEqual([7, 2, [2, 5]])
  })

  test('somebody who is retired stays on the grid while the week holds something for them', () => {
    const retired = { retired_at: '2026-10-01T12:00:00Z' }
    store({}, [person('Bo', 'technician', retired), person('Cy', 'technician', retired), person('Al', 'advisor')])
    spiff.COUNTS.set('Bo|flush', '2').set('Cy|flush', '0')
    rosterPeople()
    expect(spiff.PEOPLE.technician.map(({ id }) => id)).toEqual(['Bo'])
    expect(['Bo', 'Cy', 'Al'].map(id => heldCounts(id))).toEqual([true, false, false])
  })
})
