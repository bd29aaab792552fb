import { afterEach, describe, expect, test } from 'vitest'
import type { Client } from '../../public/data/index.ts'
import {
  rnAddDays,
  rnCheckinWeek,
  rnDayAfter,
  rnIsRealDate,
  rnIsWeekEnd,
  rnLastWeekEnd,
  rnLoadWeekEnd,
  rnPayWeek,
  rnSetWeekEnd,
  rnSnapWeekEnd,
  rnToday,
  rnWeekEndName,
} from '../../public/session/dates/dates.ts'
import { weekOf } from '../../public/session/dates/filed.ts'
import { rnVisitDateCheck } from '../../public/session/dates/visit-date.ts'

process.env.TZ = 'America/Denver'
afterEach(() => {
  rnSetWeekEnd(5)
})

describe.each([
  ['Friday', 5, 0],
  ['Wednesday', 3, -2],
  ['Saturday', 6, 1],
])('weeks that end on %s', (name, day, shift) => {
  test.each([
    // date, pay week, last week end, check-in week, snapped
    ['2026-09-25', '2026-09-25', '2026-09-25', '2026-09-25', '2026-09-25'],
    ['2026-09-26', '2026-09-25', '2026-09-25', '2026-09-25', '2026-09-25'],
    ['2026-09-27', '2026-09-25', '2026-09-25', '2026-09-25', '2026-09-25'],
    ['2026-09-28', '2026-10-02', '2026-09-25', '2026-09-25', '2026-09-25'],
    ['2026-09-29', '2026-10-02', '2026-09-25', '2026-10-02', '2026-10-02'],
    ['2026-09-30', '2026-10-02', '2026-09-25', '2026-10-02', '2026-10-02'],
    ['2026-10-01', '2026-10-02', '2026-09-25', '2026-10-02', '2026-10-02'],
  ])('%s and so many days on', (...days) => {
    expect([rnSetWeekEnd(day), rnWeekEndName()]).toEqual([day, name])
    const [date, ...answers] = days.map(one => rnAddDays(one, shift)) as [string, ...string[]]
    expect([rnPayWeek(date), rnLastWeekEnd(date), rnCheckinWeek(date), rnSnapWeekEnd(date)]).toEqual(answers)
  })
})

test('a day that is none changes nothing', async () => {
  expect([rnSetWeekEnd(7), rnSetWeekEnd(null), rnSetWeekEnd(''), await rnLoadWeekEnd(null, 'x')]).toEqual([5, 5, 5, 5])
  expect(rnSetWeekEnd(0)).toBe(0)
  expect([rnIsWeekEnd(''), rnIsWeekEnd('soon'), rnSnapWeekEnd('soon'), rnSnapWeekEnd('')]).toEqual([
    false,
    false,
    'soon',
    '',
  ])
})

test('a day that was chosen stays when an older answer lands after it', async () => {
  const query = { select: () => query, eq: () => query, maybeSingle: async () => ({ data: { week_ends_on: 3 } }) }
  const client = { from: () => query } as unknown as Client
  const old = rnLoadWeekEnd(client, 'x')
  expect([rnSetWeekEnd(6), await old, rnWeekEndName()]).toEqual([6, 6, 'Saturday'])
  expect(await rnLoadWeekEnd(client, 'x')).toBe(3)
})

test('today is the day on the wall, also when the clocks change', () => {
  expect(rnToday('2026-07-02T05:30:00Z')).toBe('2026-07-01')
  expect(rnPayWeek('2026-03-08')).toBe('2026-03-06')
  expect([rnDayAfter('2026-03-07'), rnDayAfter('2026-10-31'), rnDayAfter('2026-12-31')]).toEqual([
    '2026-03-08',
    '2026-11-01',
    '2027-01-01',
  ])
  expect([
    rnIsRealDate('2024-02-29'),
    rnIsRealDate('2026-02-30'),
    rnIsRealDate('2026-2-3'),
    rnIsRealDate('0026-02-03'),
    rnIsRealDate(null),
  ]).toEqual([true, false, false, false, false])
})

describe('a call’s date against its week ending', () => {
  const year = 'the date’s year',
    week = 'the week ending’s year'
  const no = 'the date and its week ending do not agree',
    either = 'the date and its week ending disagree, and either could be the typo'
  const alone = 'a date no call could have, and no week ending to read it from'
  test.each([
    [null, '2026-10-02', null],
    ['2026-09-28', '2026-10-02', null],
    ['2026-09-28', '2026-10-01', null],
    ['2026-09-11', '2026-08-28', null],
    ['2026-09-11', '2026-08-27', [null, null, no]],
    ['2026-06-01', '2026-07-31', null],
    ['2026-06-01', '2026-08-01', [null, null, no]],
    ['2035-06-10', '2025-06-13', ['2025-06-10', '2025-06-13', year]],
    ['2025-06-10', '2035-06-13', ['2025-06-10', '2025-06-13', week]],
    ['2025-12-29', '2025-01-02', ['2025-12-29', '2026-01-02', week]],
    ['2026-06-30', '2015-07-03', [null, null, either, ['2015-06-30', '2015-07-03'], ['2026-06-30', '2026-07-03']]],
    ['2014-05-02', null, [null, null, alone]],
    ['2014-05-02', '2026-05-01', ['2026-05-02', '2026-05-01', year]],
    ['2026-10-08', null, null],
    ['2026-10-09', null, [null, null, alone]],
    ['2026-10-08', '2026-10-09', [null, null, no]],
    ['2026-02-30', '2026-03-06', [null, null, no]],
    ['2025-02-29', '2024-03-01', ['2024-02-29', '2024-03-01', year]],
  ])('%s under %s', (date, weekEnding, expected) => {
    const verdict = rnVisitDateCheck(date, weekEnding, '2026-10-01')
    const said = verdict && [
      verdict.date,
      verdict.week_ending,
      verdict.why,
      ...(verdict.options ?? []).map(o => [o.date, o.week_ending]),
    ]
    expect(said).toEqual(expected)
  })
  test('is corrected to the day that closes the distributor’s weeks', () => {
    const corrected = () => rnVisitDateCheck('2025-06-10', '2035-06-11', '2026-10-01')?.week_ending
    expect([corrected(), rnSetWeekEnd(3), corrected()]).toEqual([null, 3, '2025-06-11'])
  })
})

test.each([
  // The week ending was typed a day off.
  [{ list: ['2026-10-09'], before: '2026-10-02' }, '2026-10-08', '2026-10-09'],
  [{ list: ['2026-10-09'] }, '2026-10-02', undefined],
  // Weeks end on Thursdays by now. Friday 10/09 belongs to the week that ends a day before it, also once that is turned in.
  [{ list: ['2026-10-08'], before: '2026-10-02' }, '2026-10-09', '2026-10-08'],
  [{ list: ['2026-10-15'], before: '2026-10-08' }, '2026-10-09', undefined],
  // Weeks end on Saturdays by now. Saturday 10/03 still belongs to the week of Friday 10/02, also once that is turned in.
  [{ list: ['2026-10-02'], before: '2026-09-25' }, '2026-10-03', '2026-10-02'],
  [{ list: ['2026-10-03', '2026-10-10'], before: '2026-10-02' }, '2026-10-03', undefined],
  // The first period may begin in the middle of a week.
  [{ list: ['2026-10-02'], start: '2026-09-30', startKnown: true }, '2026-10-02', '2026-10-02'],
])('%j has what is filed under %s in %s', (weeks, filed, week) => {
  expect(weekOf(weeks, filed)).toBe(week)
})
