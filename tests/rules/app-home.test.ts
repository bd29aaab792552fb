import { describe, expect, test } from 'vitest'
import { onHandWords, openCallsWords, paidOutWords, plannedWords, turnedInWords } from '../../public/app/figures.ts'
import { gridWords, rollUp, type GridFigures, type Rollup } from '../../public/app/distributor/sums.ts'
import type { Markup } from '../../public/theme/index.ts'
import {
  callsAwaitingDelivery,
  planToday,
  todayHead,
  type PlannedCall,
  type Visit,
} from '../../public/app/home/today.ts'

const today = '2026-09-25'
const accounts = ['Alder Ford', 'Birch Auto', 'Cedar Kia'].map(name => ({ id: name[0]!, name }))
const call = (account_id: string, more: Partial<PlannedCall> = {}): PlannedCall => ({
  account_id,
  status: 'planned',
  planned_on: today,
  sort: null,
  ...more,
})
const visit = (account_id: string, visit_date: string, status = 'open'): Visit => ({
  id: account_id + visit_date,
  account_id,
  visit_date,
  status,
})

/** The words on a tile as somebody reads them. Bold ones stand between asterisks: something waits there. */
const read = (words: Markup | string) =>
  typeof words === 'string' ? words : words.markup.replace(/<\/?strong>/g, '*').replace(/<[^>]+>/g, '')

/** Today's calls on Home as somebody reads them, a line for each. */
function strip(calls: PlannedCall[], visits: Visit[] = [], away: string[] = []): string[] {
  const { stops, carried, note } = planToday(accounts, calls, visits, new Set(away), today)
  const line = ({ account, state, act, main }: (typeof stops)[number]) =>
    [account.name, state, main ? act.toUpperCase() : act].filter(Boolean).join(', ')
  return [...stops.map(line), ...(note ? [note] : []), ...carried.map(stop => `+ ${line(stop)}`)]
}

describe('the day of a territory', () => {
  test('follows the plan, each store once, by name where the plan leaves it open', () => {
    expect(strip([call('A', { sort: 1 }), call('C'), call('B', { sort: 0 }), call('A', { sort: 2 })])).toEqual([
      'Birch Auto, Start',
      'Cedar Kia, Start',
      'Alder Ford, Start',
    ])
  })
  test('says how far each call has come', () => {
    expect(
      strip(
        [call('A'), call('B'), call('C', { status: 'done' })],
        [visit('A', '2026-09-21'), visit('A', '2026-09-22'), visit('B', today, 'complete')],
      ),
    ).toEqual(['Alder Ford, in progress since 09/22, RESUME', 'Birch Auto, called, Open', 'Cedar Kia, called, Open'])
    expect(strip([call('A')], [visit('A', today)])).toEqual(['Alder Ford, in progress, RESUME'])
  })
  test('carries open visits that nobody planned for today, the oldest first', () => {
    expect(strip([], [visit('B', today), visit('C', '2026-09-23')])).toEqual([
      'Nothing planned today, and nothing on the calendar ahead.',
      '+ Cedar Kia, open since 09/23, Resume',
      '+ Birch Auto, open since 09/25, Resume',
    ])
  })
  test('has no row for a call whose paper waits in the warehouse', () => {
    const sent = [visit('A', today), visit('B', today)]
    expect(strip([call('A')], sent, ['A2026-09-25', 'B2026-09-25'])).toEqual([
      'Nothing left today: the one call planned has been sent for delivery.',
    ])
    expect(strip([call('A'), call('B')], sent, ['A2026-09-25', 'B2026-09-25'])).toEqual([
      'Nothing left today: all 2 calls planned have been sent for delivery.',
    ])
  })
  test('has a call that is planned for today although the delivery of an earlier one is still open', () => {
    const late = [visit('A', '2026-09-22'), visit('B', '2026-09-22')]
    expect(strip([call('A')], late, ['A2026-09-22', 'B2026-09-22'])).toEqual([
      'Alder Ford, order of 09/22 not delivered yet, Start',
    ])
    expect(strip([call('A')], [...late, visit('A', today)], ['A2026-09-22', 'B2026-09-22'])).toEqual([
      'Alder Ford, in progress, RESUME',
    ])
    expect(strip([call('A')], [...late, visit('A', today)], ['A2026-09-22', 'A2026-09-25', 'B2026-09-22'])).toEqual([
      'Nothing left today: the one call planned has been sent for delivery.',
    ])
  })
  test('looks ahead to the next day with something left to do', () => {
    const ahead = (day: string, ...ids: string[]) => ids.map(id => call(id, { planned_on: day }))
    expect(
      strip([
        ...ahead('2026-09-29', 'A'),
        ...ahead('2026-09-28', 'B', 'C', 'B'),
        call('A', { planned_on: '2026-09-26', status: 'done' }),
      ]),
    ).toEqual(['Nothing planned today. Next: Mon, 09/28 — 2 calls.'])
    expect(strip(ahead('2026-09-28', 'A'))).toEqual(['Nothing planned today. Next: Mon, 09/28 — 1 call.'])
  })
  test('heads the strip', () =>
    expect([0, 1, 2].map(n => todayHead(today, n))).toEqual([
      'Friday, 09/25',
      'Friday, 09/25 · 1 call planned',
      'Friday, 09/25 · 2 calls planned',
    ]))
})

test('a visit is with the warehouse when an order waits there and nothing is left to sign', () => {
  const paper = (visit_id: string, status: string, delivered_at: string | null = null) => ({
    visit_id,
    status,
    delivered_at,
  })
  expect([
    ...callsAwaitingDelivery([
      paper('waits', 'ordered'),
      paper('waits', 'signed'),
      paper('waits', 'void'),
      paper('begun', 'ordered'),
      paper('begun', 'draft'),
      paper('delivered', 'ordered', '2026-09-24T10:00:00Z'),
      paper('signed', 'signed'),
    ]),
  ]).toEqual(['waits'])
})

test('the words of the figures', () => {
  expect([paidOutWords(412.5), paidOutWords(0), onHandWords(1), onHandWords(2), onHandWords(0)]).toEqual([
    '$412.50 this week',
    'nothing this week',
    '1 part on hand',
    '2 parts on hand',
    'nothing counted',
  ])
  expect([plannedWords(3, 1), plannedWords(3, 0), plannedWords(0, 0)].map(read)).toEqual([
    '3 planned · *1 overdue*',
    '3 planned',
    'nothing planned',
  ])
  expect([openCallsWords(2, 1), openCallsWords(0, 2), openCallsWords(0, 0)].map(read)).toEqual([
    '2 in progress · *1 special order arrived*',
    '*2 special orders arrived*',
    'ready',
  ])
  expect([
    turnedInWords({ submitted_at: today }, '2026-09-18'),
    turnedInWords({ submitted_at: null }, '2026-09-18'),
    turnedInWords(null, null),
  ]).toEqual(['turned in', 'this period started · last turned in 09/18', 'this period open'])
})

describe('the distributor’s figures', () => {
  const territories = [{ id: '01' }, { id: '12' }]
  const stores = new Map([['12', [{ id: 'A' }, { id: 'B' }, { id: 'retired', archived_at: '2026-09-01' }]]])
  const answer: Rollup = {
    spiff_paid: '0',
    visits: [
      { account_id: 'A', n: '3', open: '1' },
      { account_id: 'B', n: 1, open: 1 },
      { account_id: 'retired', n: 2, open: 1 },
      { account_id: 'gone', n: 9, open: 9 },
    ],
    invoices: [
      { account_id: 'A', status: 'draft', n: '2' },
      { account_id: 'B', status: 'ordered', n: 1 },
      { account_id: 'B', status: 'held', n: 4 },
    ],
    twice: [],
    equipment: [
      { territory_id: '01', account_id: 'A', machines: 1, cost: '10.5', returned: 1 },
      { territory_id: null, account_id: 'A', machines: '2', cost: null, returned: 0 },
    ],
    locs: [
      { id: 'van', territory_id: '12', kind: 'territory', name: '12', active: true },
      { id: 'warehouse', territory_id: null, kind: 'warehouse', name: 'W', active: true },
    ],
    hand: [
      { location_id: 'van', parts: '7' },
      { location_id: 'warehouse', parts: 90 },
    ],
    calls: [
      { territory_id: '12', planned: 5, called: 2, overdue: '1' },
      { territory_id: 'gone', planned: 9, called: 9, overdue: 9 },
    ],
  }
  const rollup = rollUp(answer, territories, stores)

  test('add up by territory', () => {
    expect(rollup.get('12')).toEqual({
      visits: 6,
      open: 3,
      inv: { draft: 2, ordered: 1, issued: 0, signed: 0, void: 0, other: 4, all: 7 },
      machines: 2,
      cost: 0,
      returned: 0,
      locs: 1,
      parts: 7,
      planned: 5,
      called: 2,
      overdue: 1,
    })
    expect(rollup.get('01')).toMatchObject({ machines: 1, cost: 10.5, returned: 1, parts: 0 })
  })

  test('are told only once they are known', () => {
    const nothing: GridFigures = {
      territories: 0,
      reached: 0,
      accounts: null,
      people: 0,
      waiting: null,
      rollup: null,
      twice: 0,
      week: null,
    }
    expect(gridWords(nothing)).toEqual({ orgsettings: 'distributor-wide' })
    const known = {
      territories: 3,
      reached: 2,
      accounts: 1,
      people: 1,
      waiting: 0,
      rollup,
      twice: 0,
      week: { turnedIn: 1, paid: 20 },
    }
    const words = gridWords(known)
    expect(Object.fromEntries(Object.entries(words).map(([key, text]) => [key, read(text)]))).toEqual({
      orgreq: 'nothing waiting',
      orgterr: '3 territories',
      orgaccts: '1 account',
      orgusers: '1 person',
      orgsettings: 'distributor-wide',
      orginv: '7 parts on hand',
      orgvisits: '3 in progress',
      orginvoice: '*3 unsigned*',
      orgequip: '3 out · $10.50',
      orgcal: '5 planned · *1 overdue*',
      orgwh: '1 to deliver',
      orgdash: 'compare',
      orgcheckin: '1 of 2 turned in',
      orgspiff: '$20.00 this week',
    })
    // The words are bold, because money may have to go back to the store.
    expect(read(gridWords({ ...known, twice: 1 }).orginvoice!)).toBe('*1 billed twice*')
  })
})
