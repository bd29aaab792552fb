import { expect, test } from 'vitest'
import type { Call } from '../../public/calendar/series/plan-changes.ts'
import { planShift } from '../../public/calendar/shift/plan.ts'

const today = '2026-09-28'
const ACCTS = ['Alpha', 'Birch', 'Cedar'].map(name => ({ id: name[0]!, name, distributor_id: 'D' }))

/** Calls written as "A 10-01", with their status if it is another than planned. */
const calls = (...written: string[]): Call[] =>
  written.map(one => {
    const [account_id, day, status = 'planned'] = one.split(' ')
    return {
      id: one,
      account_id: account_id!,
      distributor_id: 'D',
      territory_id: 'T',
      planned_on: `2026-${day}`,
      rule_date: null,
      pinned: false,
      status,
      visit_id: null,
      sort: 0,
      created_by: null,
      updated_at: null,
    }
  })

const shift = (CALLS: Call[], picked: string[], way: [string, string], SHOW_WEEKEND = false) =>
  planShift(
    `2026-${way[0]}`,
    `2026-${way[1]}`,
    { CALLS, ACCTS, SHOW_WEEKEND, PICKED: new Set(picked.map(day => `2026-${day}`)) },
    today,
  )

test.each<[string, string[], string[], [string, string], object, boolean?]>([
  [
    'Friday’s calls go on to Monday',
    ['B 10-02', 'A 10-02', 'A 10-01 done'],
    ['10-01', '10-02'],
    ['10-01', '10-02'],
    { moves: ['A 10-02 > 10-05', 'B 10-02 > 10-05'], weekend: 2 },
  ],
  [
    'or to Saturday, where that shows',
    ['A 10-02'],
    ['10-02'],
    ['10-02', '10-03'],
    { moves: ['A 10-02 > 10-03'] },
    true,
  ],
  [
    'a call takes the day that another one of its store leaves',
    ['A 10-01', 'A 10-08'],
    ['10-01', '10-08'],
    ['10-01', '10-08'],
    { moves: ['A 10-08 > 10-15', 'A 10-01 > 10-08'] },
  ],
  [
    'earlier, too',
    ['A 10-08', 'A 10-15'],
    ['10-15', '10-08'],
    ['10-15', '10-08'],
    { moves: ['A 10-08 > 10-01', 'A 10-15 > 10-08'] },
  ],
  [
    'a store is not called twice a day',
    ['A 10-01', 'A 10-15'],
    ['10-01'],
    ['10-01', '10-15'],
    { moves: ['A 10-01 > 10-16'], booked: 1 },
  ],
  [
    'a call that was taken off is none',
    ['A 10-01', 'A 10-02 skipped'],
    ['10-01'],
    ['10-01', '10-02'],
    { moves: ['A 10-01 > 10-02'] },
  ],
  [
    'nothing goes back before today',
    ['A 09-29', 'B 10-01', 'B 09-28'],
    ['09-29', '10-01'],
    ['10-01', '09-28'],
    { stuck: ['A 09-29', 'B 10-01'] },
  ],
  [
    'what was missed comes to today at the earliest',
    ['A 09-21', 'B 09-21', 'B 09-28'],
    ['09-21'],
    ['09-21', '09-24'],
    { moves: ['A 09-21 > 09-28', 'B 09-21 > 09-29'], past: 2 },
  ],
])('%s', (_, written, picked, way, expected, isWhole) => {
  const { moves, stuck, slid } = shift(calls(...written), picked, way, isWhole)!
  expect({
    moves: moves.map(({ call, to }) => `${call} > ${to.slice(5)}`),
    stuck: stuck.map(({ id }) => id),
    ...slid,
  }).toEqual({ moves: [], stuck: [], booked: 0, past: 0, weekend: 0, ...expected })
})

test('days that are dropped on themselves go nowhere', () => {
  expect(shift(calls('A 10-01'), ['10-01'], ['10-01', '10-01'])).toBeNull()
})
