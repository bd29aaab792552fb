import { utils } from '@e965/xlsx'
import { beforeEach, describe, expect, test } from 'vitest'
import { appFigures } from '../../public/dashboard/quotas/app.ts'
import {
  figure,
  storedByWeek,
  type Figures,
  type KnownWeeks,
  type StoredWeek,
} from '../../public/dashboard/quotas/figure.ts'
import { pct, rateOf, usd } from '../../public/dashboard/quotas/figures.ts'
import { changesOf } from '../../public/data/index.ts'
import { boxTexts, newYearDefaults, readPlan, rowOf } from '../../public/dashboard/quotas/plan/form.ts'
import {
  bonusOf,
  earnedBonus,
  isMet,
  isOnPace,
  neededWeekly,
  reckon,
  shareReached,
} from '../../public/dashboard/quotas/reckon.ts'
import { usualTerms } from '../../public/dashboard/quotas/terms.ts'
import { readBook } from '../../public/dashboard/quotas/workbook/book.ts'
import { review } from '../../public/dashboard/quotas/workbook/review.ts'
import {
  fiscalDay1,
  fiscalStart,
  fiscalYearOf,
  pickPlan,
  planWeeks,
  quartersOf,
  type Plan,
} from '../../public/dashboard/quotas/years.ts'
import type { Slip, TerritoryWeek } from '../../public/dashboard/state.ts'
import { rnSetWeekEnd } from '../../public/session/index.ts'

process.env.TZ = 'America/Denver'
beforeEach(() => void rnSetWeekEnd(5))

const usual = [0.22, 0.26, 0.26, 0.26]
const plan = (values: Partial<Plan> = {}): Plan => ({
  id: 'plan',
  distributor_id: 'us',
  territory_id: 'north',
  fiscal_year: 2026,
  first_week_ending: '2025-11-07',
  weeks: 52,
  quota: 520_000,
  bonus_quota: 600_000,
  oem_quota: 10_000,
  q_weights: usual,
  q_bonus_rate: 0.02,
  annual_bonus_rate: 0.005,
  additional_bonus_rate: 0.015,
  oem_q_bonus_rate: 0.005,
  oem_year_reward: null,
  ...values,
})

const row = (
  week_ending: string,
  sales: number | null,
  source = 'typed',
  oem_sales: number | null = null,
): StoredWeek => ({
  id: week_ending,
  distributor_id: 'us',
  territory_id: 'north',
  week_ending,
  sales,
  oem_sales,
  source,
  from_workbook: source === 'import',
})
/** What a territory's completed documents of a week come to. */
const weekOf = (territory_id: string, net: number, values: Partial<TerritoryWeek> = {}) =>
  ({ territory_id, is_internal: false, week_ending: '2025-11-07', net, ...values }) as TerritoryWeek
const known = (rows: StoredWeek[], app: Record<string, Partial<Figures>> = {}): KnownWeeks => ({
  stored: new Map(rows.map(one => [one.week_ending, one])),
  app: new Map(Object.entries(app).map(([week, figures]) => [week, { sales: null, oem_sales: null, ...figures }])),
})

test('a fiscal year begins on its day, and its first week ends where weeks do', () => {
  expect([fiscalDay1(2027, '11-01'), fiscalDay1(2027, '01-01'), fiscalDay1(2027, '02-30')]).toEqual([
    '2026-11-01',
    '2026-01-01',
    '2026-03-02',
  ])
  expect(['2026-10-31', '2026-11-01'].map(day => fiscalYearOf(day, '11-01'))).toEqual([2026, 2027])
  expect(['2026-01-01', '2026-12-31'].map(day => fiscalYearOf(day, '01-01'))).toEqual([2027, 2027])
  expect([2026, 2027].map(year => fiscalStart(year, '11-01'))).toEqual(['2025-11-07', '2026-11-06'])
})

test('the weeks that do not go into four belong to the last quarter', () => {
  const sizes = (weeks: number) => quartersOf(planWeeks(plan({ weeks }))).map(({ length }) => length)
  expect([52, 53, 7, 4].map(sizes)).toEqual([
    [13, 13, 13, 13],
    [13, 13, 13, 14],
    [1, 1, 1, 4],
    [1, 1, 1, 1],
  ])
  // Daylight saving begins and ends in this year, which must not move its last week.
  expect(planWeeks(plan()).at(-1)).toBe('2026-10-30')
})

test('the year asked for shows, else the one in force, else the latest', () => {
  const plans = [
    plan({ fiscal_year: 2025, first_week_ending: '2024-11-08' }),
    plan(),
    plan({ fiscal_year: 2028, first_week_ending: '2027-11-05' }),
  ]
  const shown = (today: string, wanted?: string) => pickPlan(plans, today, wanted)?.fiscal_year
  expect(shown('2026-02-02', '2025')).toBe(2025)
  expect(shown('2026-02-02', '2031')).toBe(2026)
  // The first and the last day of fiscal 2026.
  expect(['2025-11-01', '2026-10-30'].map(day => shown(day))).toEqual([2026, 2026])
  expect(shown('2026-11-01')).toBe(2028)
  expect(pickPlan([], '2026-02-02')).toBeNull()
})

describe('what a week counts as', () => {
  const told = (week: string, held: KnownWeeks) =>
    (['sales', 'oem_sales'] as const).map(kind => {
      const { value, from } = figure(week, kind, held)
      return `${value} ${from}`
    })

  test('is decided for each of its figures by itself', () => {
    const app = { '2025-11-07': { sales: 900, oem_sales: 40 }, '2025-11-14': { sales: 0 } }
    expect(told('2025-11-07', known([], app))).toEqual(['900 app', '40 app'])
    expect(told('2025-11-07', known([row('2025-11-07', 500)], app))).toEqual(['500 typed', '40 app'])
    expect(told('2025-11-07', known([row('2025-11-07', null, 'import', 0)], app))).toEqual([
      'null covered',
      '0 workbook',
    ])
    // Documents that come to 0 in a week are a figure, too.
    expect(told('2025-11-14', known([], app))).toEqual(['0 app', 'null null'])
  })

  test('is the workbook up to its last entry, blanks included', () => {
    const app = Object.fromEntries(['07', '14', '21', '28'].map(day => [`2025-11-${day}`, { sales: 900 }]))
    const brought = [row('2025-11-14', 2000, 'import'), row('2025-11-21', 300)]
    const sales = (held: KnownWeeks) => ['07', '14', '21', '28'].map(day => told(`2025-11-${day}`, held)[0])
    expect(sales(known(brought, app))).toEqual(['null covered', '2000 workbook', '300 typed', '900 app'])
    // A workbook's figure that was corrected by hand still covers the week before. If it is emptied, both weeks go by the application's documents
    // again.
    const typedOver = (amount: number | null) =>
      known([{ ...row('2025-11-14', amount, 'typed', 5), from_workbook: true }], app)
    expect(sales(typedOver(2100))).toEqual(['null covered', '2100 typed', '900 app', '900 app'])
    expect(sales(typedOver(null))).toEqual(['900 app', '900 app', '900 app', '900 app'])
    // The workbook's last entry may stand under a day that ends no week.
    expect(sales(known([row('2025-11-25', 50, 'import')], app))).toEqual([
      'null covered',
      'null covered',
      'null covered',
      '900 app',
    ])
  })
})

describe('a year', () => {
  const weekly = (amount: number, n: number) =>
    planWeeks(plan())
      .slice(0, n)
      .map(week => row(week, amount))

  test('counts a week as over on the day after its end', () => {
    const on = (today: string) => reckon(plan(), known(weekly(1000, 3)), today, usual).sales
    expect(on('2025-11-07')).toMatchObject({ sales: 3000, gone: 0, left: 52, average: null, pace: null })
    expect(on('2025-11-08')).toMatchObject({ sales: 3000, gone: 1, left: 51, average: 1000, pace: 52_000 })
    expect(neededWeekly(on('2025-11-07'))).toBe(517_000 / 52)
    const states = (today: string) => on(today).quarters.map(({ state }) => state)
    expect(states('2026-01-30')).toEqual(['now', 'ahead', 'ahead', 'ahead'])
    expect(states('2026-01-31')).toEqual(['over', 'now', 'ahead', 'ahead'])
    expect(neededWeekly(on('2026-10-31'))).toBeNull()
  })

  test('pays a quarter that reaches its share to the cent, and none that misses it by one', () => {
    const first = planWeeks(plan())[0]!
    const paid = (sales: number, today: string, values: Partial<Plan> = { bonus_quota: 520_000 }) => {
      const { bonus } = reckon(plan(values), known([row(first, sales)]), today, usual)
      return [bonusOf(bonus.quarters[0]!, 0.02)?.state, earnedBonus(bonus, 0.02)]
    }
    expect(paid(114_400, '2025-12-01')).toEqual(['earned', 2288])
    expect(paid(114_399.99, '2025-12-01')).toEqual(['open', 0])
    expect(paid(114_399.99, '2026-01-31')).toEqual(['missed', 0])
    // For a computer, 28% of 100,000 is slightly more than 28,000.
    const traced = { bonus_quota: 100_000, q_weights: [0.28, 0.24, 0.24, 0.24] }
    expect(paid(28_000, '2025-12-01', traced)).toEqual(['earned', 560])
    const none = reckon(plan({ bonus_quota: null }), known([row(first, 1e6)]), '2025-12-01', usual).bonus
    expect([bonusOf(none.quarters[0]!, 0.02), earnedBonus(none, 0.02), isMet(none), neededWeekly(none)]).toEqual([
      null,
      0,
      false,
      null,
    ])
  })

  test('measures OEM by its own sales, and splits by the usual shares where the plan has none', () => {
    const held = known([row('2025-11-07', 5000, 'typed', 200)], { '2025-11-14': { oem_sales: 50 } })
    const { oem, bonus } = reckon(plan({ q_weights: null }), held, '2025-11-15', [0.1, 0.2, 0.3, 0.4])
    expect([oem.sales, bonus.sales, oem.quarters.map(({ goal }) => goal)]).toEqual([
      250,
      5000,
      [1000, 2000, 3000, 4000],
    ])
    expect([isOnPace(oem), isOnPace(bonus)]).toEqual([false, false])
  })

  test.each([
    [4, '2025-12-04'],
    [6, '2025-12-06'],
  ])('keeps what it sold when another day closes the week, and its plan is saved then', (day, since) => {
    rnSetWeekEnd(day)
    // Weeks that end on the old day and on the new one.
    const weeks = ['2025-11-07', '2025-11-28', since].map(week_ending => weekOf('north', 100, { week_ending }))
    const app = appFigures({ weeks, slips: [] }, [], new Map()).get('north')!
    const stored = storedByWeek([row('2025-11-14', 30, 'import'), row('2025-11-21', 7)])
    const saved = readPlan(boxTexts(plan(), usual)) as { row: Partial<Plan> }
    // The workbook covers the first week, so its documents don't count.
    for (const year of [plan(), plan(saved.row)])
      expect(reckon(year, { stored, app }, '2025-12-10', usual).sales.sales).toBe(237)
  })

  test('with a goal of nothing is reached from the start', () => {
    const { sales } = reckon(plan({ quota: 0 }), known([]), '2025-12-01', usual)
    expect([isMet(sales), shareReached(sales.sales, sales.goal!), neededWeekly(sales)]).toEqual([true, 1, 0])
  })
})

test('figures as they are read', () => {
  expect([1234.5, -1234.5, 0, -0.4].map(usd)).toEqual(['$1,235', '-$1,234', '$0', '-$0'])
  expect([0, 0.0004, 0.5, 0.9949, 0.995, 1.236].map(pct)).toEqual(['0%', '0.0%', '50.0%', '99.5%', '100%', '124%'])
  expect([0.02, 0.005, 0.015, 0].map(rateOf)).toEqual(['2', '0.5', '1.5', '0'])
})

test('slips count for the territory that their account is in now, once they are handed over, and nothing thrown away', () => {
  const slip = (id: string, values: Partial<Slip> = {}) =>
    ({
      id,
      account_id: 'alder',
      kind: 'oem',
      week_ending: '2025-11-07',
      signed_at: '2025-11-05',
      delivered_at: '2025-11-05',
      ...values,
    }) as Slip
  const value = (net: number, blind: string[] = []) => ({ qty: 1, net, gross: net + 1, blind, isHidden: false })
  const slips = [
    slip('slip'),
    slip('open', { delivered_at: null }),
    slip('unpriced', { week_ending: '2025-11-14' }),
    slip('thrown away', { account_id: 'own' }),
  ]
  const weeks = [weekOf('north', 350), weekOf('north', 70, { is_internal: true }), weekOf('south', 0)]
  const accounts = ['alder', 'birch'].map((id, i) => ({ id, name: id, territory_id: ['north', 'south'][i]! }))
  const found = appFigures(
    { weeks, slips },
    accounts,
    new Map([
      ['slip', value(60)],
      ['open', value(5)],
      ['thrown away', value(7)],
      ['unpriced', value(0, ['B'])],
    ]),
  )
  expect([...found.get('north')!]).toEqual([
    ['2025-11-07', { sales: 350, oem_sales: 60 }],
    ['2025-11-14', { sales: null, oem_sales: null }],
  ])
  expect([...found.get('south')!]).toEqual([['2025-11-07', { sales: 0, oem_sales: null }]])
})

describe('the plan of a year', () => {
  const typed = (values: Record<string, string> = {}) => ({ ...boxTexts(plan(), usual), ...values })
  const said = (values: Record<string, string>) => {
    const read = readPlan(typed(values))
    return 'why' in read ? read.why : 'fine'
  }

  test.each([
    [{ fiscal_year: '' }, 'Which fiscal year is this?'],
    [{ first_week_ending: '' }, 'The year needs its first week ending.'],
    [{ weeks: '54' }, 'A year is 52 weeks, sometimes 53.'],
    [{ weeks: '53', quota: '' }, 'fine'],
    [{ quarter_2: '' }, 'Each quarter needs its share of the year.'],
    [{ quarter_1: '21.9' }, 'The four quarters come to 99.9%, not 100%.'],
    [{ quarter_1: '22.01' }, 'fine'],
    [{ quarter_1: '22.02' }, 'The four quarters come to 100.02%, not 100%.'],
    [{ q_bonus_rate: '50', annual_bonus_rate: '' }, 'fine'],
    [{ q_bonus_rate: '50.01' }, 'A bonus rate is a percentage of sales — 2 means 2%. One of these is over 50%.'],
  ])('%j: %s', (values, answer) => expect(said(values)).toBe(answer))

  test('is stored as fractions, from the day that weeks end on, and only where it was changed', () => {
    const read = readPlan(
      typed({ first_week_ending: '2025-11-11', annual_bonus_rate: '0.75', oem_year_reward: ' a trip ' }),
    )
    expect(read).toMatchObject({ moved: '2025-11-14', row: { q_weights: usual, quota: 520_000 } })
    expect('row' in read && changesOf(read.row, rowOf(typed()))).toEqual({
      first_week_ending: '2025-11-14',
      annual_bonus_rate: 0.0075,
      oem_year_reward: 'a trip',
    })
  })

  test('follows the year before, and takes none of its goals', () => {
    const next = (plans: Plan[]) => newYearDefaults(2027, plans, usualTerms, '11-01')
    expect(next([plan({ weeks: 53 })])).toMatchObject({
      first_week_ending: '2026-11-13',
      weeks: 52,
      q_bonus_rate: 0.02,
    })
    expect(next([plan({ fiscal_year: 2025 })])).toMatchObject({ first_week_ending: '2026-11-06' })
    expect(next([plan()]).quota).toBeUndefined()
  })

  // `long`: which years from 2025 to 2045 have 53 weeks by the calendar.
  test.each([
    [5, '11-01', [2025, 2031, 2036, 2042]],
    [6, '11-01', [2026, 2032, 2037, 2043]],
    [0, '01-01', [2029, 2035, 2041]],
    [3, '07-01', [2027, 2032, 2038, 2044]],
    [1, '02-29', [2028, 2033, 2039, 2045]],
  ])('has 53 weeks when the next one begins that late: weeks end on day %i, years begin on %s', (day, start, long) => {
    rnSetWeekEnd(day)
    const years = Array.from({ length: 21 }, (_, i) => 2025 + i)
    const plans: Plan[] = []
    for (const year of years) {
      const alone = newYearDefaults(year, [], usualTerms, start)
      const following = newYearDefaults(year, plans, usualTerms, start)
      expect([following.first_week_ending, following.weeks]).toEqual([fiscalStart(year, start), alone.weeks])
      plans.push(plan(following))
    }
    expect(plans.filter(({ weeks }) => weeks === 53).map(({ fiscal_year }) => fiscal_year)).toEqual(long)
  })

  test('ends where the next one on file begins, and makes up for years that had a week too few', () => {
    const weeks = (year: number, ...plans: Partial<Plan>[]) =>
      newYearDefaults(year, plans.map(plan), usualTerms, '11-01').weeks
    // Fiscal 2025 has 53 weeks, and fiscal 2026 has 52.
    expect(weeks(2025, { first_week_ending: '2025-10-31' })).toBe(52)
    expect(weeks(2026, { fiscal_year: 2027, first_week_ending: '2026-11-13' })).toBe(53)
    // Fiscal 2025 was set up with 52 weeks.
    const short = { fiscal_year: 2025, first_week_ending: '2024-11-01' }
    expect(weeks(2026, short)).toBe(53)
    expect(weeks(2031, { fiscal_year: 2030, first_week_ending: '2029-10-26' })).toBe(53)
    // Years begin in October, and nobody has set that.
    expect(weeks(2027, { first_week_ending: '2025-10-03' })).toBe(52)
  })
})

describe('a tracking workbook', () => {
  type Cell = string | number | null
  const line = (a: Cell, h: Cell = null, i: Cell = null, p: Cell = null) =>
    Object.assign(Array<Cell>(17).fill(null), { 0: a, 7: h, 8: i, 15: p })
  const bookOf = (...sheets: Cell[][][]) => ({
    SheetNames: sheets.map((_, i) => `Sheet ${i + 1}`),
    Sheets: Object.fromEntries(sheets.map((rows, i) => [`Sheet ${i + 1}`, utils.aoa_to_sheet(rows, { dense: true })])),
  })
  const heading = line(' DATE ', 'My Weekly Sales $')

  test('is read by its cells, and a zero or a total is no entry', () => {
    const rows = [
      line(null, null, 1000),
      line(null, null, 220),
      line(null, null, 260),
      line(null, null, 260),
      line(null, null, 260),
      heading,
      // 11/14/2025 at noon is read as the day after.
      line(45_975.5, -20.004, null, 5),
      line(45_968, 0),
      line('Total', 500),
      line(12, 500),
      line(45_982, '700', null, '12,50'),
      line('11/28/2025', 800),
    ]
    expect(readBook(bookOf([heading], [line('Dates', 'Weekly Sales'), line(45_968, 1)], rows))).toEqual({
      sheet: 'Sheet 3',
      weeks: [
        { date: '2025-11-07', sales: null, oem_sales: null },
        { date: '2025-11-15', sales: -20, oem_sales: 5 },
        { date: '2025-11-21', sales: 700 },
      ],
      quota: 1000,
      bonus_quota: null,
      oem_quota: null,
      split: usual,
      unread: ['row 11: 12,50', 'row 12: 11/28/2025'],
    })
    expect(readBook(bookOf([heading]))).toBeNull()
  })

  test('has its OEM sales where their heading stands', () => {
    const rows = [line(null), line(' DATE ', 'Weekly Sales', null, 'OEM Sales'), line(45_968, 10, null, 4)]
    rows[0]![16] = 900
    const inserted = rows.map(row => row.toSpliced(10, 0, null))
    for (const book of [bookOf(rows), bookOf(inserted)])
      expect(readBook(book)).toMatchObject({ oem_quota: 900, weeks: [{ oem_sales: 4 }] })
  })

  test('names a week that was written as no date, and no sum', () => {
    const words = ['Dec 12', '12 Dec', 'December 19th', 'Q1', 'March 2026', 'Week 9 total']
    const book = readBook(bookOf([heading, line(45_968, 10), ...words.map(word => line(word, 5))]))!
    expect(book.unread).toEqual(['row 3: Dec 12', 'row 4: 12 Dec', 'row 5: December 19th'])
  })

  test('has each week once, and names what stands under its date again', () => {
    const book = readBook(bookOf([heading, line(45_968, 10), line(45_968, 20), line(45_968, 0), line(45_975, 30)]))!
    expect(book.weeks.map(({ date, sales }) => [date, sales])).toEqual([
      ['2025-11-07', 10],
      ['2025-11-14', 30],
    ])
    expect(book.unread).toEqual(['row 3: 11/07/2025 again'])
  })

  test('brings a week in once, under the day that it is on file under', () => {
    // A Saturday and the Sunday after it, where weeks end on Fridays.
    const book = readBook(bookOf([heading, line(45_976, 10), line(45_977, 20), line(45_982, 30)]))!
    expect(book.unread).toEqual(['row 3: 11/16/2025 again'])
    const { write, offDays } = review(book, [], [row('2025-11-14', 5, 'import')])
    expect(offDays).toEqual([])
    expect(write.map(({ date, sales }) => [date, sales])).toEqual([
      ['2025-11-14', 10],
      ['2025-11-21', 30],
    ])
  })

  test('falls into the year that begins with it, and keeps what was typed', () => {
    const book = readBook(bookOf([heading, line(45_968, 10), line(45_975, 20), line(45_982, 30), line(45_990, 0)]))!
    const stored = [row('2025-11-07', 9), row('2025-11-14', 20, 'import')]
    const told = review(book, [plan({ fiscal_year: 2025, first_week_ending: '2024-11-08' }), plan()], stored)
    expect(told).toMatchObject({ year: 2025, plan: { fiscal_year: 2026 }, unchanged: 1, offDays: ['2025-11-29'] })
    expect([told.write, told.kept].map(weeks => weeks.map(({ date }) => date))).toEqual([
      ['2025-11-14', '2025-11-21'],
      ['2025-11-07'],
    ])
  })
})
