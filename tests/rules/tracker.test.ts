// What the Sales Tracker reckons: weeks and their columns, old calls before documents, and what left a shelf.
import { afterEach, describe, expect, test } from 'vitest'
import { soldParts, totals, type ShelfLine } from '../../public/dashboard/account/sold.ts'
import { mostSold, shareOf, soldTotals } from '../../public/dashboard/cards/sold-rows.ts'
import { number, usd } from '../../public/dashboard/figures.ts'
import { afterCards, cardsOf, cardWeek } from '../../public/dashboard/runsheets.ts'
import { columnsOf, spanWeeks } from '../../public/dashboard/span.ts'
import { rnSetWeekEnd, slipValue } from '../../public/session/index.ts'

// The imports are evaluated before this line, so the zone holds for what the tests reckon, not for
// anything worked out while the modules loaded.
process.env.TZ = 'America/Denver'

// The week's end is shared by all tests here, and one of them moves it to Sunday. This puts Friday
// back, even after a failure.
afterEach(() => void rnSetWeekEnd(5))

test('money is written to the dollar, half a dollar up, and a quantity with the decimal that it has', () => {
  // Halves go up, not away from zero, so -1234.5 becomes -$1,234. What rounds to zero loses its
  // minus sign, and what is no number counts as 0.
  expect([1234.5, -1234.5, -0.4, '99.5', null, 'x'].map(usd)).toEqual(['$1,235', '-$1,234', '$0', '$100', '$0', '$0'])
  expect([1234, 0.25, -0.04].map(number)).toEqual(['1,234', '0.3', '0'])
})

describe('the span', () => {
  test('ends with the week in force: the two days after a week’s end still belong to it', () => {
    // 9/27 is a Sunday and still belongs to the Friday before; from Monday on, the next Friday is
    // in force. An unknown span falls back to 13 weeks.
    expect(spanWeeks('8', '2026-09-27').at(-1)).toBe('2026-09-25')
    expect(spanWeeks('8', '2026-09-28').at(-1)).toBe('2026-10-02')
    expect(spanWeeks('8', '2026-09-28')).toHaveLength(8)
    expect(spanWeeks('nonsense', '2026-09-28')).toHaveLength(13)
  })

  test('of a year holds its own week ends only, none at first, and turns to months after the 26th', () => {
    // 1/2/2028 is a Sunday, so the week in force still ended in 2027 and the year has none yet.
    // One day later 1/7 is in force. In 2026 the 26th week end is 6/26, which keeps a column for
    // each week; the 27th, on 7/3, makes them seven months.
    expect(spanWeeks('ytd', '2028-01-02')).toEqual([])
    expect(spanWeeks('ytd', '2028-01-03')).toEqual(['2028-01-07'])
    const half = spanWeeks('ytd', '2026-06-26')
    expect([half.length, columnsOf(half).length, columnsOf(half)[0]!.label]).toEqual([26, 26, '01/02'])
    const more = spanWeeks('ytd', '2026-07-03')
    expect(columnsOf(more).map(({ label, weeks }) => `${label} ${weeks.length}`)).toEqual([
      'Jan 5',
      'Feb 4',
      'Mar 4',
      'Apr 4',
      'May 5',
      'Jun 4',
      'Jul 1',
    ])
  })
})

describe('an old call', () => {
  const call = (visit_date: string, values = {}) => ({
    id: 1,
    territory_id: 'north',
    account_id: 'alder',
    visit_date,
    cost: 200,
    cost_incentive: null,
    ...values,
  })

  test('belongs to the week that ends on its day or after it', () => {
    // There are no two days of grace here, unlike in the span: a call on Saturday 9/5 already
    // belongs to 9/11.
    expect(['2026-09-04', '2026-09-05', '2026-09-11'].map(cardWeek)).toEqual(['2026-09-04', '2026-09-11', '2026-09-11'])
    rnSetWeekEnd(0)
    expect(cardWeek('2026-09-05')).toBe('2026-09-06')
  })

  test('was invoiced at its net at least, and holds its account’s documents back up to its day', () => {
    const cards = cardsOf([call('2026-09-09'), call('2026-09-12', { account_id: null })], ['2026-09-04', '2026-09-11'])
    expect(cards).toMatchObject([{ week: '2026-09-11', inv: 200, net: 200 }])
    // `afterCards` gives back a test for documents. One counts if its week ends after the
    // account's call: 9/11 is after 9/9, but 9/4 is not. An account without old calls, such as
    // `birch`, has nothing held back.
    const counts = afterCards(cards)
    const doc = (week_ending: string, account_id = 'alder') => counts({ account_id, week_ending })
    expect([doc('2026-09-04'), doc('2026-09-11'), doc('2026-09-04', 'birch')]).toEqual([false, true, true])
    // If the call was on the day that ends the week, the Runsheet has all of that week.
    expect(
      afterCards(cardsOf([call('2026-09-11')], ['2026-09-11']))({ account_id: 'alder', week_ending: '2026-09-11' }),
    ).toBe(false)
  })
})

test('a slip is worth what the account’s list said on its day: nothing is a price, none is named', () => {
  const on = (effective_from: string, amount: number | null, incentive: number | null = null) => ({
    price_list_id: 'fleet',
    product_id: '',
    price: amount,
    incentive,
    effective_from,
  })
  const price = (product_id: string, amount: number | null, incentive: number | null = null) =>
    [`fleet|${product_id}`, [on('2026-01-01', amount, incentive)]] as const
  const prices = {
    oemList: new Map([['alder', 'fleet']]),
    oemPrice: new Map([price('a', 10, 2), price('free', 0), price('blank', null, 1)]),
    oemHidden: new Set<string>(),
  }
  const line = (product_id: string | null, qty: number, part_no = `no. ${product_id}`) => ({
    product_id,
    qty,
    part_no,
    description: null,
  })
  const lines = [line('a', 6), line('free', 3), line('blank', 1), line(null, 2, '')]
  const slip = { account_id: 'alder', doc_date: '2026-09-10' }
  // Six of `a` at 10 are 60 net, and the incentive of 2 on each makes 72 gross. A price of 0 is
  // known, so `free` is not blind. A null price is blind and adds nothing, not even its incentive.
  // The quantity counts all lines, priced or not.
  expect(slipValue(slip, lines, prices)).toEqual({
    qty: 12,
    net: 60,
    gross: 72,
    blind: ['no. blank', '(unnamed line)'],
    isHidden: false,
  })
  expect(slipValue({ ...slip, account_id: 'birch' }, lines, prices)).toMatchObject({
    net: 0,
    gross: 0,
    blind: { length: 4 },
  })

  // A later price changes nothing about what was delivered before. If a part had no price then, the first one that it gets counts.
  const dated = {
    ...prices,
    oemPrice: new Map([['fleet|a', [on('2026-03-01', 10), on('2026-06-01', null), on('2026-09-11', 4)]]]),
  }
  const worth = (doc_date: string) => slipValue({ ...slip, doc_date }, [line('a', 1)], dated).net
  // In February no price is in force yet, so the first one, 10, counts. In July the entry of June
  // is in force but has no amount, so the 4 from September counts and not the earlier 10.
  expect(['2026-02-01', '2026-05-31', '2026-07-01', '2026-09-11'].map(worth)).toEqual([10, 10, 4, 4])
})

describe('what left a shelf', () => {
  let nth = 0
  const line = (
    visit_date: string,
    part_no: string,
    counted: number | null,
    ordered: number | null,
    values = {},
  ): ShelfLine => ({
    id: String(++nth),
    part_no,
    counted,
    ordered,
    delivered: null,
    rn_visits: { visit_date, week_ending: '2026-03-06' },
    ...values,
  })

  test('is known between two counts: what was put on between them sold, unless it is still there', () => {
    // Part 5068 had 10, got 5 and 3, and 8 were left, so 10 sold. The 50 came before the first
    // count and the 4 after the last, so neither counts. For `SHORT` the delivered 0 replaces the
    // 12 ordered. 005068 was counted once, which makes no span and so no row. The revenue of 3200
    // is 10 at the container price.
    const lines = [
      line('2026-03-20', '5068', 8, 4),
      line('2026-03-06', '5068', 10, 5),
      line('2026-03-01', '5068', null, 50),
      line('2026-03-13', '5068', null, 3),
      // 005068 is another part than 5068.
      line('2026-03-06', '005068', 4, 4),
      line('2026-03-06', 'SHORT', 2, 12, { delivered: 0 }),
      line('2026-03-13', 'SHORT', 1, null),
      line('2026-03-06', 'STILL', 2, 0),
      line('2026-03-13', 'STILL', 2, 0),
    ]
    const parts = soldParts(lines, new Map([['5068', { service: 80, container: 320 }]]))
    expect(parts).toEqual([
      { key: '5068', sold: 10, restocked: 8, spans: 1, price: 80, revenue: 3200 },
      { key: 'SHORT', sold: 1, restocked: 0, spans: 1, price: 0, revenue: null },
      { key: 'STILL', sold: 0, restocked: 0, spans: 1, price: 0, revenue: null },
    ])
    // The share is what sold beyond the restock: (10 - 8) / 8 is 25%. Without a restock there is
    // nothing to divide by, hence the dash.
    expect(parts.map(shareOf)).toEqual(['25%', '—', '—'])
    // Only `SHORT` is unpriced: `STILL` has no price either, but sold nothing.
    expect(totals(parts)).toEqual({ sold: 11, restocked: 8, revenue: 3200, unpriced: 1 })
  })

  test('of two calls on one day, the one whose week ends first comes first', () => {
    // The later call is passed first, so the order of the input cannot give the answer: 5 less 3
    // is 2, the other way round nothing would have sold.
    const late = line('2026-03-06', 'A', 3, 0, { rn_visits: { visit_date: '2026-03-06', week_ending: '2026-03-13' } })
    expect(soldParts([late, line('2026-03-06', 'A', 5, 0)], new Map())[0]!.sold).toBe(2)
  })

  test('is summed by territory and by part', () => {
    const row = (part: string, sold: number, revenue: number | null) => ({
      territory_id: 'north',
      part,
      sold,
      restocked: 10,
      revenue,
      shelves: 2,
      unpriced: revenue === null ? 1 : 0,
    })
    const rows = [row('A', 5, 10), row('B', 9, null), row('A', 6, 12)]
    expect(soldTotals(rows)).toEqual({ shelves: 6, sold: 20, restocked: 30, revenue: 22, unpriced: 1 })
    // The two rows of `A` are added up before ranking. By single rows, `B` with 9 would lead over
    // 6 and 5.
    expect(mostSold(rows, 2).map(({ part, sold }) => [part, sold])).toEqual([
      ['A', 11],
      ['B', 9],
    ])
    expect([15, 5].map(sold => shareOf({ sold, restocked: 10 }))).toEqual(['50%', '-50%'])
  })
})
