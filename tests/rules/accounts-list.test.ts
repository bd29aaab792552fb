import { describe, expect, test } from 'vitest'
import { doubtsAmong, type Visit } from '../../public/accounts/checks/doubts.ts'
import { estimateFrequency } from '../../public/accounts/list/estimate.ts'
import { calledCell, resumeCell, rowOf } from '../../public/accounts/list/row.ts'
import {
  inOrder,
  isOverdue,
  matching,
  storeOf,
  type Known,
  type Order,
  type Store,
} from '../../public/accounts/list/stores.ts'
import { requestClauses, summary } from '../../public/accounts/list/summary.ts'
import type { Account, AccountRequest, Settings } from '../../public/accounts/state.ts'
import type { Markup } from '../../public/theme/index.ts'

const today = '2026-09-25'

const known: Known = {
  areSettingsRead: true,
  listNames: new Map([['std', 'Standard']]),
  lastCallDays: new Map(),
  openVisits: new Map(),
  storesWithDraft: new Set(),
}

/** A store by its name, which is its id as well. */
const store = (
  name: string,
  row?: Partial<Settings>,
  more: Partial<Known> = {},
  archived_at: string | null = null,
): Store =>
  storeOf(
    { id: name, name, archived_at } as Account,
    row && ({ active: true, call_frequency_weeks: null, ...row } as Settings),
    {
      ...known,
      ...more,
    },
  )

const calledOn = (name: string, weeks: number | null, day: string) =>
  store(name, { call_frequency_weeks: weeks, account_no: name }, { lastCallDays: new Map([[name, day]]) })

const words = ({ markup }: Markup) =>
  markup
    .replace(/<[^>]+>/g, '')
    .replace(/\s+/g, ' ')
    .trim()
const names = (stores: Store[]) => stores.map(({ name }) => name).join(', ')

const acme = calledOn('Acme', 2, '2026-09-11')
const birch = calledOn('Birch', 1, '2026-09-17')
const cedar = store('Cedar', { call_frequency_weeks: 4 })
const waste = store(
  'Aaa Throw-away',
  { internal_kind: 'writeoff', call_frequency_weeks: 1, account_no: '1' },
  { lastCallDays: new Map([['Aaa Throw-away', '2020-01-01']]) },
)

describe('the last call', () => {
  test.each([
    [acme, '09/11/26 every 2 wks', false],
    [calledOn('one day later', 2, '2026-09-10'), '09/10/26 every 2 wks', true],
    [birch, '09/17/26 every wk', true],
    [calledOn('no rhythm', null, '2019-01-02'), '01/02/19', false],
    [cedar, 'never · every 4 wks', false],
    [store('new'), '—', false],
    [waste, '—', false],
    [store('not read yet', { call_frequency_weeks: 4 }, { lastCallDays: null }), 'every 4 wks', false],
  ])('of %#: %s', (one, said, late) => {
    const cell = calledCell(one, today)
    expect([words(cell), isOverdue(one, today), cell.markup.includes('Past its call frequency')]).toEqual([
      said,
      late,
      late,
    ])
  })

  test.each<[Partial<Settings>, Partial<Known>, string]>([
    [
      {},
      { openVisits: new Map([['S', 2]]), storesWithDraft: new Set(['S']) },
      'A visit is saved and not finished on this account',
    ],
    [
      { internal_kind: 'writeoff' },
      { openVisits: new Map([['S', 1]]) },
      'A throw-away is saved and not finished on this account',
    ],
    [{}, { storesWithDraft: new Set(['S']) }, 'Counts typed on this device were never saved'],
  ])('is resumed where one was begun: %#', (row, more, hint) => {
    expect((resumeCell(store('S', row, more), '&t=12') as Markup).markup).toContain(
      `visit.html?a=S&amp;t=12" title="${hint}"`,
    )
    for (const idle of [store('S', row), store('S', row, more, '2026-09-01')]) expect(resumeCell(idle, '')).toBe(false)
  })
})

test("stores are ordered with the territory's own last and before them what has no value, both ways", () => {
  const stores = [waste, cedar, birch, acme, calledOn('acorn', 2, '2026-09-11')]
  const by = (key: Order['key'], dir: Order['dir']) => names(inOrder(stores, { key, dir }))
  expect([by('name', 1), by('name', -1), by('freq', 1), by('freq', -1), by('no', -1)]).toEqual([
    'Acme, acorn, Birch, Cedar, Aaa Throw-away',
    'Cedar, Birch, acorn, Acme, Aaa Throw-away',
    'Acme, acorn, Birch, Cedar, Aaa Throw-away',
    'Birch, Acme, acorn, Cedar, Aaa Throw-away',
    'Birch, acorn, Acme, Cedar, Aaa Throw-away',
  ])
})

test('stores are found by any part of the name or of the number', () => {
  const [mary, king] = ['St. Mary’s Peña & Mc Donald 838', 'King Motors Acura/Mazda']
  const numbered = [store('Acme', { account_no: '0083800' }), store('Birch', { account_no: '83800' })]
  const found = (typed: string) => names(matching([...numbered, store(mary), store(king)], typed))
  expect([' 83800 ', "ST MARY'S", 'pena&mcdonald', 'g m', 'gm', 'ram', ''].map(found)).toEqual([
    'Acme, Birch',
    mary,
    mary,
    king,
    '',
    '',
    `Acme, Birch, ${mary}, ${king}`,
  ])
})

test('a store whose settings could not be read is not said to lack any', () => {
  const unread = store('S', undefined, { areSettingsRead: false })
  expect([unread.accountNo, unread.priceList, words(summary([unread], false))]).toEqual(['—', '—', '1 account'])
})

test('a price list that could not be read is not said to be missing', () => {
  const listOf = (price_list_id: string | null, listNames = known.listNames) =>
    store('S', { price_list_id }, { listNames }).priceList
  expect([listOf('std'), listOf(null), listOf('std', new Map()), listOf(null, new Map())]).toEqual([
    'Standard',
    '',
    '—',
    '',
  ])
})

describe('the line above the list', () => {
  const listed = store('Dunn', { price_list_id: 'std', call_frequency_weeks: 2 })
  const retired = store('Gone', { price_list_id: 'std' }, {}, '2026-01-01')
  test.each<[string, Store[], boolean]>([
    ['No accounts here yet.', [], false],
    ['1 account · 1 with account settings', [listed], false],
    // An account type alone doesn't count as settings, and the account for write-offs needs neither a price list nor a call frequency.
    [
      '5 accounts · 3 with account settings · 3 still need a price list · 1 with no call frequency — estimate from their history · 1 retired',
      [acme, listed, waste, store('new'), store('typed', { account_type_id: 'd' }), retired],
      false,
    ],
    // Calls that don't repeat.
    [
      '1 account · 1 with account settings',
      [store('now and then', { price_list_id: 'std', call_frequency_weeks: 0 })],
      false,
    ],
    ['1 account · 1 with account settings · back to the live accounts', [listed, retired], true],
    ['No live accounts · 1 retired', [retired], false],
    ['No live accounts · back to the live accounts', [retired], true],
  ])('%s', (said, stores, showsRetired) => {
    const line = words(summary(stores, showsRetired))
    expect(line).toBe(said)
    const live = stores.filter(({ isRetired }) => !isRetired)
    // The stores that the list below marks in the same way.
    const marked = live.filter(one => rowOf(one, today, '').markup.includes('not set'))
    expect(Number(/(\d+) still need/.exec(line)?.[1] ?? 0)).toBe(marked.length)
  })

  test('names what was asked for, and lets go of a refusal', () => {
    const request = (name: string, status: string, decline_reason: string | null = null): AccountRequest => ({
      id: name,
      name,
      status,
      decline_reason,
      requested_at: new Date('2026-09-24T12:00').toISOString(),
      requested_by: 'r',
      declined_at: null,
      account_no: null,
    })
    const clauses = requestClauses(
      [request('<Gray>', 'requested'), request('Hill', 'declined', 'too far'), request('Iris', 'declined')],
      ({ id }) => id === 'Iris',
    )
    expect(clauses.map(clause => words(clause as Markup))).toEqual([
      'waiting for approval: &lt;Gray&gt; (asked 9/24/2026)',
      'declined: Hill — too far, Iris clear',
    ])
    expect(requestClauses([], () => true)).toEqual([false, false])
  })
})

test('calls that cannot be dated so are listed by store and day', () => {
  const visit = (id: string, visit_date: string, week_ending: string | null): Visit => ({
    id,
    account_id: id[0]!,
    visit_date,
    week_ending,
    updated_at: '2026-01-01',
  })
  const found = doubtsAmong(
    [
      visit('b1', '2035-03-05', '2025-03-07'),
      visit('a2', '2036-03-05', null),
      visit('a1', '2031-01-01', null),
      visit('a3', '2026-09-21', '2026-09-25'),
      visit('a4', '2026-09-21', null),
    ],
    id => id.toUpperCase(),
    today,
  )
  expect(found.map(({ visit: { id }, accountName, verdict }) => [id, accountName, verdict.date])).toEqual([
    ['a1', 'A', null],
    ['a2', 'A', null],
    ['b1', 'B', '2025-03-05'],
  ])
})

test.each<[string, number[], { weeks: number; calls: number } | null]>([
  ['a second run belongs to its call', [1, 3, 8, 15, 22], { weeks: 1, calls: 4 }],
  ['a tie goes to the smaller step', [0, 35, 70, 105], { weeks: 4, calls: 4 }],
  ['one long gap moves nothing', [0, 14, 28, 128, 142, 156], { weeks: 2, calls: 6 }],
  ['too rare to tell', [0, 120, 240, 360], null],
  ['two calls only', [0, 1, 2, 14], null],
])('how often a store is called on, by its dates: %s', (_, days, estimate) => {
  const dates = days.map(day => new Date(Date.UTC(2026, 0, 1 + day)).toISOString())
  expect(estimateFrequency([...dates, null])).toEqual(estimate)
})
