import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  activeMonths,
  addUp,
  dirOf,
  dMonths,
  forgetFigures,
  inScope,
  lastDataMonth,
  monthsOf,
  partialWords,
  rowForDealer,
  scopedDealers,
  spanWords,
  sumOfYearBefore,
  sumTo,
  visitsOf,
} from '../../public/history/figures.ts'
import { pct, usd } from '../../public/history/formats.ts'
import { mergeLive, type LiveStore } from '../../public/history/live.ts'
import {
  applyCorrections,
  cleanPart,
  correctionKey,
  productName,
  salesRows,
  type Buyer,
  type DealerSales,
} from '../../public/history/rows.ts'
import { takePurchases, takeSales } from '../../public/history/sheets.ts'
import { chosen, nothingChosen, page, type Correction, type Segment } from '../../public/history/state.ts'

/** What a dealer bought in a month, as the history has it. */
const month = (
  code: string | null,
  name: string,
  year: number,
  at: number,
  cost: number | string | null,
  facts: { account?: string; segment?: Segment } = {},
): Buyer => [
  code,
  code && `id ${code}`,
  name,
  facts.account ?? null,
  facts.segment ?? null,
  null,
  null,
  [year * 100 + at],
  [1],
  [cost],
]

/** What a dealer sold of a product: `each` in every month, up to the month `to`. For later months it has told nothing yet. */
const told = (
  name: string,
  year: number,
  to: number,
  each = 10,
  code: string | null = 'K7',
  price: number | null = 10,
): DealerSales => {
  const months = Array.from({ length: 12 }, (_, at) => (at < to ? each : 0))
  return ['T1', 'id T1', name, null, [[year, code, 'Flush', months, each * to, price, null, null]]]
}

const sold = (name: string, code: string | null, each: number, price?: number | null): DealerSales =>
  told(name, 2026, 12, each, code, price)

function load(buyers: Buyer[], sellers: DealerSales[] = [], reportAs = new Map<string, string>()): void {
  page.LIVE.stores = []
  takePurchases(buyers)
  takeSales(sellers, reportAs)
  forgetFigures()
}

/** Twelve months, all but one without anything. */
const onlyIn = (month: number, figure: number) => Array.from({ length: 12 }, (_, i) => (i === month - 1 ? figure : 0))

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2027, 0, 20), toFake: ['Date'] })
  Object.assign(chosen, nothingChosen(), { year: 2026 })
  Object.assign(page, { VIEW: 'report', TERRS: [], MEMBERS: new Set(), FULL_TO: {} })
  page.LIVE.isRead = true
})
afterEach(() => vi.useRealTimers())

describe('the months that two years are compared over', () => {
  test.each([
    ['leave out the one that still runs, however many have bought', '2026-10-31', 9],
    ['hold it from the next day on', '2026-11-01', 10],
    ['are none in January', '2026-01-20', 0],
    ['are all of a year that is over', '2027-01-20', 12],
  ])('%s', (_, today, last) => {
    vi.setSystemTime(`${today}T12:00`)
    page.FULL_TO = { 2026: 12 }
    load([month('T1', 'Elm', 2026, 1, 100)])
    for (const dealer of [null, 'T1|Elm']) {
      chosen.dealer = dealer
      expect(activeMonths(2026)).toBe(last)
    }
  })

  test('go by every dealer, whatever is in scope, and a month of returns ends the line without counting', () => {
    page.FULL_TO = { 2026: 2 }
    load([month('T1', 'Elm', 2026, 2, 9), month('T2', 'Late', 2026, 3, 50), month('T2', 'Late', 2026, 4, -20)])
    chosen.terr = 'T2'
    expect([activeMonths(2026), lastDataMonth(2026), partialWords(2026, 2)]).toEqual([2, 4, ' · Apr partial, left out'])
    chosen.terr = 'T1'
    expect(partialWords(2026, 2)).toBe('')
  })
})

test('what was sold is compared over the months that both years have reported', () => {
  const compared = (now: number, before: number) => {
    load([], [told('Elm', 2026, now), told('Elm', 2025, before)])
    return [activeMonths(2026, 'revenue'), activeMonths(2026, 'purchases')]
  }
  expect([compared(11, 12), compared(12, 10), compared(12, 12)]).toEqual([
    [11, 12],
    [10, 12],
    [12, 12],
  ])
  // `FULL_TO` is a limit, too. March has only begun, so its purchases aren't complete.
  page.FULL_TO = { 2026: 2 }
  load([], [told('Elm', 2026, 3), told('Elm', 2025, 12)])
  expect(activeMonths(2026, 'revenue')).toBe(2)
})

test('a year that has just begun is compared with nothing, and says what it has brought so far', () => {
  const last = Array.from({ length: 12 }, (_, i) =>
    ['Elm', 'Oak', 'Ash'].map(name => month('T1', name, 2025, i + 1, 100)),
  )
  page.FULL_TO = { 2026: 0 }
  load([...last.flat(), month('T1', 'Elm', 2026, 1, 40)], [told('Elm', 2025, 12)])
  for (const metric of ['purchases', 'revenue'] as const) {
    chosen.metric = metric
    const upto = activeMonths(2026)
    const rows = scopedDealers().map(dealer => rowForDealer(dealer, 2026, upto))
    expect([upto, sumOfYearBefore(2026, upto), spanWords(upto), rows.map(dirOf)]).toEqual([
      0,
      0,
      'so far',
      [null, null, null],
    ])
    expect(rows[0]!.ytd).toBe(metric === 'purchases' ? 40 : 0)
  }
})

test('a dealer who has told less than others is compared over what it has told, wherever it is listed', () => {
  const bought = ['Elm', 'Oak', 'Ash'].flatMap(name =>
    [2025, 2026].flatMap(year => Array.from({ length: 9 }, (_, i) => month('T1', name, year, i + 1, 100))),
  )
  const sales = ['Elm', 'Oak', 'Ash'].flatMap(name => [
    told(name, 2025, 12),
    told(name, 2026, name === 'Elm' ? 3 : 9, 11),
  ])
  page.FULL_TO = { 2026: 9 }
  load(bought, sales)
  chosen.metric = 'revenue'
  const listed = () => rowForDealer(page.DEALERS.get('T1|Elm')!, 2026, activeMonths(2026))
  expect([activeMonths(2026), sumOfYearBefore(2026, 9)]).toEqual([9, 210])
  expect(listed()).toMatchObject({ ytd: 33, pytd: 30 })
  chosen.dealer = 'T1|Elm'
  expect([activeMonths(2026), sumOfYearBefore(2026, 3)]).toEqual([3, 30])
  // The store's own login reads no other dealer's rows, and gets the same figures.
  load(bought.slice(0, 18), sales.slice(0, 2))
  expect([activeMonths(2026), listed()]).toMatchObject([3, { ytd: 33, pytd: 30 }])
})

describe('the scope', () => {
  beforeEach(() =>
    load(
      [
        month('T1', 'Elm', 2026, 1, 100),
        month('T1', 'Oak', 2026, 1, '10.5', { segment: 'independent' }),
        month('T2', 'Ash', 2026, 1, 1, { segment: 'dealership' }),
      ],
      [sold('Elm', 'K7', 5), sold('Elm', 'K8', 3), sold('Oak', 'K7', 1)],
    ),
  )
  const january = () => [monthsOf(2026, inScope, 'purchases')[0], monthsOf(2026, inScope, 'revenue')[0]]

  test('a half of the business leaves the other out, and stands aside for one dealer and for a group', () => {
    chosen.segment = 'independent'
    expect([january(), scopedDealers().map(({ name }) => name)]).toEqual([[10.5, 1], ['Oak']])
    chosen.segment = 'dealership'
    expect(january()).toEqual([101, 8])
    chosen.dealer = 'T1|Oak'
    expect(january()).toEqual([10.5, 1])
    Object.assign(chosen, { dealer: null, group: 'one' })
    page.MEMBERS = new Set(['T1|Oak', 'T2|Ash', 'T9|Gone'])
    expect([january(), scopedDealers().length]).toEqual([[11.5, 1], 2])
  })

  test('a product narrows what was sold; what was bought stays the dealer’s', () => {
    Object.assign(chosen, { dealer: 'T1|Elm', product: 'K8' })
    expect(january()).toEqual([100, 3])
  })
})

test('products under one name are one line, other spellings stay apart', () => {
  expect(['0007-k', '000', '--'].map(cleanPart)).toEqual(['7K', '0', ''])
  const names = new Map([
    ['K7', 'Flushes'],
    ['K8', 'Flushes'],
  ])
  load([], [sold('Elm', 'k-7', 1), sold('Elm', '0K8', 1), sold('Elm', 'k9', 1), sold('Elm', 'K9', 1)], names)
  expect(page.SALES.map(({ product }) => product)).toEqual(['as:Flushes', 'as:Flushes', 'k9', 'K9'])
  expect(['as:Flushes', 'k9', 'K10'].map(key => productName(key, page.SALES))).toEqual(['Flushes', 'Flush', 'K10'])
})

test('a corrected price restates the year, where the sheet has a price at all', () => {
  load([], [sold('Elm', 'K7', 10), sold('Elm', 'K8', 10, 0), sold('Oak', 'K7', 10)])
  const corrected = ['K7', 'K8'].map(
    product_code =>
      ({ territory_code: 'T1', dealer_name: 'Elm', product_code, year: 2026, service_price: 15 }) as Correction,
  )
  applyCorrections(page.SALES, new Map(corrected.map(row => [correctionKey(row), row])))
  forgetFigures()
  expect(sumTo(dMonths('T1|Elm', 2026, 'revenue'), 2)).toBe(50)
  expect(page.SALES.map(({ monthly, months }) => [monthly[0], months[0]])).toEqual([
    [10, 15],
    [10, 10],
    [10, 10],
  ])
  // The corrections are taken back.
  applyCorrections(page.SALES, new Map())
  expect(page.SALES[0]!.months[0]).toBe(10)
})

test('the system’s own months join their dealers, and leave without a trace', () => {
  load([
    month('T1', 'Elm', 2026, 8, 100, { account: 'elm' }),
    month('T1', 'Shop', 2026, 8, 100, { segment: 'independent' }),
    month('T1', 'Garage', 2026, 8, 100, { segment: 'independent' }),
  ])
  page.TERRS = [{ id: 'id T3', name: '33' }]
  const before = [...page.DEALERS.values()]
  const live = (territory: string, account: string, name: string | null, docs: number, cost: number): LiveStore => [
    territory,
    account,
    name,
    [[2026, onlyIn(8, docs), onlyIn(8, cost)]],
  ]
  const merge = (stores: LiveStore[]) => {
    mergeLive(stores)
    forgetFigures()
  }
  merge([
    live('id T1', 'elm', 'Elm Motors', 2, 250),
    live('id T1', 'shop', 'Shop', 1, 7),
    live('id T1', 'new', 'New', 1, 30),
    live('id T3', 'far', null, 1, 40),
  ])
  expect(monthsOf(2026, inScope)[7]).toBe(627)
  expect([dMonths('T1|Elm', 2026)[7], dMonths('T1|Shop', 2026)[7]]).toEqual([350, 107])
  expect([page.LIVE.calls, visitsOf(2026, inScope)]).toEqual([5, 8])
  // A new store counts as what most dealers of its territory are. Of territory 33 nothing is known, so its store counts as a dealership.
  expect([...page.DEALERS.values()].slice(3).map(({ key, segment }) => [key, segment])).toEqual([
    ['T1|New', 'independent'],
    ['33|(account)', 'dealership'],
  ])
  merge([live('id T1', 'elm', 'Elm Motors', 1, 1)])
  expect(monthsOf(2026, inScope)[7]).toBe(301)
  expect([...page.DEALERS.values()]).toEqual(before)
})

test('a new store that is called as another one was on the old sheets keeps its purchases to itself', () => {
  const renamed = month('T1', 'Elm', 2026, 8, 100, { account: 'elm' })
  load([renamed.concat('Elm & Sons') as Buyer])
  mergeLive([['id T1', 'new', 'Elm', [[2026, onlyIn(9, 1), onlyIn(9, 30)]]]])
  forgetFigures()
  const bought = [...page.DEALERS.values()].map(({ key, name, account_id }) => [
    name,
    account_id,
    sumTo(dMonths(key, 2026)),
  ])
  expect(bought).toEqual([
    ['Elm & Sons', 'elm', 100],
    ['Elm', 'new', 30],
  ])
})

test('nothing is said of a year whose documents somebody else reads', () => {
  load([month('T1', 'Elm', 2025, 1, 100), month('T2', 'Ash', 2025, 1, 100)])
  Object.assign(page.DEALERS.get('T2|Ash')!, { isFar: true, sheetsTo: 2025 })
  const directions = (year: number) => scopedDealers().map(dealer => dirOf(rowForDealer(dealer, year, 12)))
  expect([directions(2026), directions(2025)]).toEqual([
    ['lapsed', null],
    ['new', null],
  ])
  // Without signal, nobody's documents can be read. What dealers sold can still be compared, because it isn't in documents.
  page.LIVE.isRead = false
  page.DEALERS.get('T1|Elm')!.sheetsTo = 2025
  expect([directions(2026), directions(2024)]).toEqual([
    [null, null],
    [null, null],
  ])
  page.SALES = salesRows([sold('Elm', 'K7', 5)], new Map())
  forgetFigures()
  chosen.metric = 'revenue'
  expect(directions(2026)).toEqual(['new', null])
})

test('a year that others carry on is no part of a share, a rank or a sum', () => {
  load([
    month('T1', 'Elm', 2026, 1, 100),
    month('T2', 'Ash', 2025, 1, 500),
    month('T2', 'Ash', 2026, 1, 400),
    month('T2', 'Oak', 2026, 1, 50),
  ])
  Object.assign(page.DEALERS.get('T2|Ash')!, { isFar: true, sheetsTo: 2026 })
  const rows = (year: number) => scopedDealers().map(dealer => rowForDealer(dealer, year, 12))
  const sum = (year: number) => {
    const { ytd, pytd, visits } = addUp(rows(year))
    return [ytd, pytd, visits]
  }
  expect(rows(2026).map(({ ytd }) => ytd)).toEqual([100, 0, 50])
  expect([sum(2026), sum(2027)]).toEqual([
    [0, 500, 0],
    [0, 0, 0],
  ])
  // Without signal, the old sheets are taken for all there is. What dealers sold stands on those sheets alone.
  page.LIVE.isRead = false
  expect(sum(2026)).toEqual([550, 500, 3])
  page.LIVE.isRead = true
  chosen.metric = 'revenue'
  page.SALES = salesRows([sold('Elm', 'K7', 5)], new Map())
  forgetFigures()
  expect(sum(2026)[0]).toBe(60)
})

test('how a year compares', () => {
  const of = (ytd: number, pytd: number) => dirOf({ ytd, pytd })
  // A change that is shown as +0% isn't a fall.
  expect(of(99_980, 100_000)).toBe('up')
  expect([of(5, 5), of(4, 5), of(1, 0), of(0, 1), of(0, 0), of(-1, 0)]).toEqual([
    'up',
    'down',
    'new',
    'lapsed',
    null,
    null,
  ])
  expect([pct(998, 1000), pct(8500, 7200), pct(5, 0), pct(1, -2)]).toEqual([-0.2, 18, null, 150])
  expect([usd(-1234.5), usd('x'), usd(999.5)]).toEqual(['-$1,235', '$0', '$1,000'])
  // Sales that were all taken back leave exactly 0, without a trace that would pass for a sale.
  expect(sumTo([0.1, 0.2, -0.3])).toBe(0)
})

test('a store that moved stands where it belongs by now, under its new name, and is found by its old one', () => {
  const moved = month('T1', 'Elm', 2026, 1, 50, { account: 'elm' })
  moved[1] = 'id T2'
  const seller = sold('Elm', 'K7', 5)
  load(
    [month('T1', 'Oak', 2026, 1, 1), moved.concat('Elm Ford') as Buyer, month('T2', 'Ash', 2026, 1, 2)],
    [seller.concat('Elm Ford') as DealerSales],
  )
  expect(page.DEALERS.get('T1|Elm')).toMatchObject({ name: 'Elm Ford', terr: 'T2' })
  chosen.terr = 'T2'
  expect([monthsOf(2026, inScope, 'purchases')[0], monthsOf(2026, inScope, 'revenue')[0]]).toEqual([52, 5])
  expect(correctionKey(page.SALES[0]!)).toBe('T1|Elm|K7|2026')
  // This dealer is the only one of its territory that the old sheets know, so the territory goes by its own name.
  page.TERRS = [{ id: 'id T3', name: 'West' }]
  moved[1] = 'id T3'
  load([month('T1', 'Oak', 2026, 1, 1), month('T1', 'Fir', 2026, 1, 1), moved])
  expect(page.DEALERS.get('T1|Elm')!.terr).toBe('West')
})
