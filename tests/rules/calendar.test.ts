import { describe, expect, test } from 'vitest'
import { expectedDates, nextFree } from '../../public/calendar/series/dates.ts'
import { withFrequency } from '../../public/calendar/series/follow.ts'
import { madeCalls, openCalls } from '../../public/calendar/series/made.ts'
import { planChanges, seedsOf, type Call } from '../../public/calendar/series/plan-changes.ts'
import { matchesSearch, nextCalls, poolMembers } from '../../public/calendar/grid/members.ts'
import {
  inMonth,
  nextFocus,
  shownDays,
  viewDays,
  viewLabel,
  weekEndsInView,
  type View,
} from '../../public/calendar/view/days.ts'
import { calledLabel } from '../../public/calendar/words.ts'
import { rnAddDays } from '../../public/session/index.ts'

const today = '2026-09-28'
const every = (
  call_frequency_weeks: number | null,
  call_anchor: string | null = today,
  call_dow: number | null = 1,
) => ({ call_frequency_weeks, call_anchor, call_dow })

test('a series falls on its days, however far back it began', () => {
  const within = (series: ReturnType<typeof every>) => expectedDates(series, today, rnAddDays(today, 84))
  expect([within(every(1)).length, within(every(12)), within(every(2)).slice(0, 4)]).toEqual([
    13,
    [today, '2026-12-21'],
    [today, '2026-10-12', '2026-10-26', '2026-11-09'],
  ])
  expect(within(every(4, '2019-03-04')).slice(0, 2)).toEqual(['2026-10-05', '2026-11-02'])
  expect(within(every(12, '2026-12-01', 2))).toEqual(['2026-12-01'])
  expect([every(null), every(0), every(2, null), every(2, today, null)].flatMap(within)).toEqual([])
})

const A = { id: 'A', name: 'Alpha', distributor_id: 'D' }
let ids = 0
const call = (planned_on: string, more: Partial<Call> = {}): Call => ({
  id: `c${++ids}`,
  account_id: 'A',
  distributor_id: 'D',
  territory_id: 'T',
  planned_on,
  rule_date: null,
  pinned: false,
  status: 'planned',
  visit_id: null,
  sort: 0,
  created_by: null,
  updated_at: null,
  ...more,
})
/** A planned call as the store's own series writes it. */
const due = (day: string, more: Partial<Call> = {}) => call(day, { rule_date: day, ...more })
const byHand = { pinned: true }

describe('what a plan lacks and has too much of', () => {
  /** What the plan lacks and has too much of, for a store that is called on every 4 weeks: 9/28, 10/26, 11/23, 12/21. */
  const work = (calls: Call[], series = every(4)) => {
    const { add, drop, unpin } = planChanges({ accounts: [A], settings: new Map([['A', series]]), calls }, today)
    return {
      add: add.map(({ day }) => day.slice(5)),
      drop: drop.map(({ planned_on }) => planned_on.slice(5)),
      unpin: unpin.length,
    }
  }
  const whole = [due(today), due('2026-10-26'), due('2026-11-23'), due('2026-12-21')]
  const without = (i: number) => whole.toSpliced(i, 1)
  const nothing = { add: [], drop: [], unpin: 0 }

  test.each<[string, Call[], object, ReturnType<typeof every>?]>([
    ['nothing, when it is as the series wants it', whole, {}],
    [
      'nothing, when an occurrence was moved by hand',
      [...without(1), call('2026-10-27', { ...byHand, rule_date: '2026-10-26' })],
      {},
    ],
    ['nothing, when one was taken off', [...without(1), due('2026-10-26', { status: 'skipped' })], {}],
    ['nothing, when its day is held by another call', [...without(1), call('2026-10-26', byHand)], {}],
    ['an occurrence, once that day is free', without(1), { add: ['10-26'] }],
    ['no guard for a call that was moved back', [...without(1), due('2026-10-26', byHand)], { unpin: 1 }],
    ['nothing, when only its pin holds a call', [due('2026-10-26', byHand)], {}, every(null)],
    [
      'the future, when the series has ended',
      [
        due('2026-09-21'),
        due(today, { status: 'done', visit_id: 'v' }),
        due('2026-10-26'),
        call('2026-10-27', { ...byHand, rule_date: '2026-11-23' }),
        call('2026-10-28', byHand),
      ],
      { drop: ['10-26'] },
      every(null),
    ],
    [
      'the old days, when it runs from another one: what lies before that stays',
      whole,
      { add: ['09-29', '10-27', '11-24'], drop: ['10-26', '11-23', '12-21'] },
      every(4, '2026-09-29', 2),
    ],
    ['nothing of a series that begins beyond the horizon', [due('2027-02-01')], {}, every(4, '2027-02-01')],
  ])('%s', (_, calls, expected, series) => expect(work(calls, series)).toEqual({ ...nothing, ...expected }))

  test('a series without a day to run from begins with the first call that stands', () => {
    const seeds = (series: ReturnType<typeof every>) =>
      seedsOf({
        accounts: [A],
        settings: new Map([['A', series]]),
        calls: [call('2026-10-06'), call('2026-09-15', { status: 'skipped' }), call('2026-09-22', { status: 'done' })],
      }).map(({ planned_on }) => planned_on)
    expect([every(2, null), every(2, today, null), every(2), every(null, null)].map(seeds)).toEqual([
      ['2026-09-22'],
      ['2026-09-22'],
      [],
      [],
    ])
  })
})

test('another frequency begins with the call that it was chosen on, and none leaves that call alone', () => {
  const weekly = every(1)
  const calls = expectedDates(weekly, today, rnAddDays(today, 84)).map(day => due(day))
  const chosen = (weeks: number | null) => {
    const own = withFrequency(calls, weekly, calls[2]!, weeks, today)
    const settings = new Map([['A', every(weeks, weeks ? '2026-10-12' : today)]])
    const { add, drop } = planChanges(
      { accounts: [A], settings, calls: own.map(one => ({ ...calls[0]!, ...one })) },
      today,
    )
    expect(add).toEqual([])
    return own.filter(({ id }) => !drop.some(call => call.id === id)).map(({ planned_on }) => planned_on.slice(5))
  }
  expect([chosen(4), chosen(null), chosen(1).length]).toEqual([
    ['09-28', '10-05', '10-12', '11-09', '12-07'],
    ['10-12'],
    13,
  ])
})

describe('a visit makes', () => {
  const visit = (visit_date: string, id = visit_date) => ({ id, account_id: 'A', visit_date })
  const made = (calls: Call[], ...visits: ReturnType<typeof visit>[]) =>
    madeCalls(openCalls({ accounts: [A], calls }, today), calls, visits).map(
      ({ call: { planned_on }, visit: { id } }) => `${planned_on} by ${id}`,
    )

  const two = [call('2026-09-14'), call('2026-09-21')]
  test.each<[string, Call[], ReturnType<typeof visit>[], string[]]>([
    ['the last call that it is late for', two, [visit('2026-09-23')], ['2026-09-21 by 2026-09-23']],
    ['the call of its own day, not the one before', two, [visit('2026-09-21')], ['2026-09-21 by 2026-09-21']],
    [
      'one call only',
      two,
      [visit('2026-09-15'), visit('2026-09-16'), visit('2026-09-24')],
      ['2026-09-14 by 2026-09-15', '2026-09-21 by 2026-09-24'],
    ],
    ['a call of today', [call(today)], [visit(today)], [`${today} by ${today}`]],
    ['nothing before its day, nor ahead of it', [call('2026-09-21'), call('2026-09-30')], [visit('2026-09-18')], []],
    [
      'nothing that belongs to a later call, done as that may be',
      [call('2026-09-14'), call('2026-09-21', { status: 'done', visit_id: 'x' })],
      [visit('2026-09-22')],
      [],
    ],
    [
      'nothing a second time',
      [call('2026-09-21'), call('2026-09-18', { status: 'done', visit_id: 'x' })],
      [visit('2026-09-22', 'x')],
      [],
    ],
    [
      'a call beyond one that was taken off',
      [call('2026-09-14'), call('2026-09-21', { status: 'skipped' })],
      [visit('2026-09-22')],
      ['2026-09-14 by 2026-09-22'],
    ],
    [
      'nothing for a store that has gone',
      [call('2026-09-21', { account_id: 'gone' })],
      [{ ...visit('2026-09-22'), account_id: 'gone' }],
      [],
    ],
  ])('%s', (_, calls, visits, expected) => expect(made(calls, ...visits)).toEqual(expected))
})

test('the next free day is no weekend that is hidden, none that the store has, and none that has passed', () => {
  const free = (day: string, dir: number, SHOW_WEEKEND = false) =>
    nextFree(day, dir, new Set(['A|2026-10-01', 'B|2026-10-02']), 'A', { SHOW_WEEKEND }, today)
  expect([
    free('2026-10-01', 1),
    free('2026-10-01', -1),
    free('2026-10-03', 1),
    free('2026-10-03', 1, true),
    free('2026-10-04', -1),
  ]).toEqual(['2026-10-02', '2026-09-30', '2026-10-05', '2026-10-03', '2026-10-02'])
  expect([free('2026-09-20', 1), free('2026-09-20', -1)]).toEqual([today, null])
})

test('weeks since a call are told apart by the distributor’s week end', () => {
  const label = (last: string | null, day: string) => calledLabel(last, day)
  expect([
    label(null, today),
    label('2026-09-26', '2026-09-29'),
    label('2026-09-26', '2026-09-26'),
    label('2026-09-04', today),
  ]).toEqual([
    'never called',
    'called Sat 9/26 · last week',
    'called Sat 9/26 · this week',
    'called Fri 9/4 · 4 weeks ago',
  ])
})

test('the days of a view, and what it is called', () => {
  const view = (SPAN: View['SPAN'], FOCUS = today, SHOW_WEEKEND = false): View => ({ SPAN, FOCUS, SHOW_WEEKEND })
  const told = (one: View) => [
    viewLabel(one, viewDays(one)),
    viewDays(one).length,
    shownDays(one).length,
    weekEndsInView(one).length,
  ]
  expect(
    [
      view('day'),
      view('1'),
      view('1', '2026-09-27'),
      view('2'),
      view('4', today, true),
      view('month'),
      view('day', '2026-10-03'),
    ].map(told),
  ).toEqual([
    ['Monday, 9/28', 1, 1, 1],
    ['Week of 9/27 — 10/3', 7, 5, 2],
    ['Week of 9/27 — 10/3', 7, 5, 2],
    ['9/27 — 10/10, 2 weeks', 14, 10, 3],
    ['9/27 — 10/24, 4 weeks', 28, 28, 5],
    ['September 2026', 35, 25, 6],
    ['Saturday, 10/3', 1, 1, 1],
  ])
  const february = view('month', '2026-02-11')
  expect([
    viewDays(february).length,
    viewDays(view('month', '2026-08-31')).length,
    inMonth(february, '2026-03-01'),
    inMonth(view('4'), '2026-10-20'),
  ]).toEqual([28, 42, false, true])
  expect([
    nextFocus(view('day'), 1),
    nextFocus(view('4'), -1),
    nextFocus(view('month', '2026-01-31'), 1),
    nextFocus(view('month', '2026-01-31'), -1),
  ]).toEqual(['2026-09-29', '2026-09-21', '2026-02-01', '2025-12-01'])
})

test('the pool lists who was called longest ago first, and no store of the distributor’s own', () => {
  const ACCTS = ['Cedar', 'alder', 'Birch', 'Dogwood', 'Promo'].map(name => ({ id: name, name, distributor_id: 'D' }))
  const settings = (in_call_pool: boolean | null, internal_kind: string | null = null) => ({
    in_call_pool,
    internal_kind,
  })
  const pool = {
    ACCTS,
    SETTINGS: new Map([
      ['Dogwood', settings(false)],
      ['Birch', settings(null)],
      ['Promo', settings(true, 'equipment')],
    ]),
    LASTVISIT: new Map([['alder', '2026-09-01']]),
    POOL_SORT: 'last',
    SHOW_HIDDEN: false,
  }
  const names = (more = {}, filter = '') =>
    poolMembers({ ...pool, ...more })
      .filter(({ name }) => matchesSearch(name, filter))
      .map(({ name }) => name)
      .join()
  expect([names(), names({ POOL_SORT: 'az' }), names({ SHOW_HIDDEN: true }), names({}, ' D')]).toEqual([
    'Birch,Cedar,alder',
    'alder,Birch,Cedar',
    'Dogwood',
    'Cedar,alder',
  ])

  const calls = [
    call('2026-11-02'),
    call('2026-10-19'),
    call('2026-10-05', { status: 'skipped' }),
    call('2026-09-21'),
    call(today, { account_id: 'B', status: 'done' }),
  ]
  expect([...nextCalls(calls, today)]).toEqual([['A', '2026-10-19']])
})
