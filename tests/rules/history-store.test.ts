import { describe, expect, test } from 'vitest'
import {
  monthsOf,
  penetration,
  periodsOf,
  rate,
  sharesWithin,
  spansOf,
  tally,
  wholeShares,
  type SpanRow,
} from '../../public/history/store/spans.ts'

const today = '2026-10-15'

/** A part that makes two services a container. */
const row = (prev_date: string, visit_date: string | null, sold: number, more: Partial<SpanRow> = {}): SpanRow => ({
  visit_date,
  prev_date,
  sold,
  part_no: '5068',
  description: 'Flush',
  basis: visit_date ? 'counted' : 'stocked',
  moved_now: 4,
  services_per_container: 2,
  retail_parts: 30,
  cost_with_incentives: 18.5,
  additional_parts: 5,
  labor_charge: 45,
  labor_time: 0.5,
  total_service: 80,
  incentive_per_service: 3,
  ...more,
})
const single = { services_per_container: null }

test('what a span is worth', () => {
  const tallied = (more?: Partial<SpanRow>, cost = 35) =>
    tally(wholeShares(spansOf([row('2026-09-01', '2026-09-15', 12, more)], today)), cost)
  const worth = { services: 24, partsRevenue: 720, partsGross: 276, laborRevenue: 1080, laborGross: 660 }
  expect(tallied()).toMatchObject({ ...worth, revenue: 1920, gross: 936, purchases: 444, incentives: 72 })
  expect(tallied({}, 45).gross).toBe(816)
  // If the price of a service isn't known, its revenue is what its known parts and the labor come to.
  expect(tallied({ total_service: null, retail_parts: null })).toMatchObject({ revenue: 1200, isUnpriced: true })
  expect(tallied({ cost_with_incentives: null })).toMatchObject({ isUncosted: true, incentives: 0, gross: 660 })
  // If this login may not see the cost, nothing is worked out from it. Only what the store's own retail prices say is known.
  const withheld = { is_withheld: true, cost_with_incentives: null }
  expect(tallied(withheld)).toMatchObject({ revenue: 1920, gross: null, isUncosted: true })
  expect(tallied({ ...withheld, retail_parts: null, total_service: null })).toMatchObject({
    revenue: null,
    partsRevenue: null,
    laborRevenue: 1080,
    isUnpriced: false,
  })
})

describe('calls and months', () => {
  test('periods follow each other without gap, and a part that a call passed over counts whole in the next', () => {
    const spans = spansOf(
      [
        row('2026-08-01', '2026-08-21', 1),
        row('2026-08-21', '2026-09-03', 2),
        row('2026-08-01', '2026-09-03', 3, { part_no: 'K7' }),
        row('2026-09-03', null, 4),
        // These spans have no days: a part that was counted twice on one day, and one that was counted today.
        row('2026-09-03', '2026-09-03', 5),
        row(today, null, 6),
      ],
      today,
    )
    expect(periodsOf(spans, today).map(one => [one.from, one.to, one.spans.map(({ sold }) => sold)])).toEqual([
      ['2026-08-01', '2026-08-20', [1]],
      ['2026-08-21', '2026-09-02', [2, 3]],
      ['2026-09-03', '2026-10-14', [4]],
    ])
  })

  test('a span is shared out among months by its days', () => {
    const spans = spansOf([row('2026-08-21', '2026-09-03', 13, single)], today)
    const months = monthsOf(today)
    const services = (month: number) => tally(sharesWithin(months[month]!, spans), 35).services
    expect([6, 7, 8, 9].map(services)).toEqual([0, 11, 2, 0])
    expect(months.map(({ to }) => to).slice(8)).toEqual(['2026-09-30', '2026-10-14', '2026-11-30', '2026-12-31'])
    expect(months.map(({ isAhead }) => isAhead).lastIndexOf(false)).toBe(9)
    // On its first day, a month has no figures yet.
    expect(monthsOf('2026-10-01')[9]).toMatchObject({ isAhead: true, to: '2026-10-31' })
  })
})

test('services are held against the repair orders of counted days alone', () => {
  const spans = spansOf([row('2026-08-25', '2026-09-08', 42, single)], today)
  const period = { from: '2026-08-25', to: '2026-09-07' }
  const september = { from: '2026-09-01', to: '2026-09-30', orders: 300 }
  const reading = penetration(period, [september], spans)
  expect(reading).toEqual({ days: 14, countedDays: 7, orders: 70, services: 21, isPartial: true })
  expect(rate(reading)).toBe('30%')
  expect(penetration(period, [], spans)).toMatchObject({ orders: null, isPartial: false })
  // No repair orders in these days are a figure, too, but no rate can be worked out from it.
  expect(rate(penetration(period, [{ ...september, orders: 0 }], spans))).toBeNull()
})
