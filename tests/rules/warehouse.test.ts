/*
 * Checks how days of work fold into groups: single days for the week at hand, then whole weeks,
 * then months. tierOf is given no today, so the tests set the clock, and afterEach gives the real
 * one back. grouped puts rows under those keys by the local day that localDay finds.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { grouped, localDay, tierOf } from '../../public/warehouse/tiers.ts'

afterEach(() => vi.useRealTimers())

// Weeks end on Friday, and the two days after still belong to them.
test.each([
  ['2026-10-02', '2026-10-02', 'd:2026-10-02', 'Fri, 10/02/2026'],
  ['2026-10-04', '2026-10-03', 'd:2026-10-03', 'Sat, 10/03/2026'],
  ['2026-10-05', '2026-10-03', 'w:2026-10-02', 'Week ending 10/02/2026'],
  ['2026-10-05', '2026-10-14', 'w:2026-10-16', 'Week ending 10/16/2026'],
  ['2026-10-05', '2026-08-31', 'w:2026-09-04', 'Week ending 09/04/2026'],
  ['2026-10-05', '2026-08-30', 'm:2026-08', 'August 2026'],
])('on %s what was done on %s folds under %s', (today, day, key, label) => {
  vi.useFakeTimers({ now: new Date(`${today}T21:00:00`) })
  expect(tierOf(day)).toEqual({ key, label })
})

test('groups come newest first, by the day a thing was done, else by its own date', () => {
  vi.useFakeTimers({ now: new Date('2026-10-01T09:00:00') })
  // The moment of d can't be read, so its own date of July 2 counts, as with b, where done is
  // null.
  const rows = [
    { id: 'a', doc_date: '2026-09-28', done: new Date('2026-09-30T23:30:00').toISOString() },
    { id: 'b', doc_date: '2026-09-29', done: null },
    { id: 'c', doc_date: '2026-09-20', done: new Date('2026-09-30T08:00:00').toISOString() },
    { id: 'd', doc_date: '2026-07-02', done: 'no moment' },
  ]
  expect(
    grouped(rows, ({ done }) => localDay(done)).map(({ key, rows: own }) => [key, own.map(({ id }) => id).join()]),
  ).toEqual([
    ['d:2026-09-30', 'a,c'],
    ['d:2026-09-29', 'b'],
    ['m:2026-07', 'd'],
  ])
})
