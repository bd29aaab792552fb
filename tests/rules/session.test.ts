/*
 * Checks the session's rules on roles, documents, tabs, pay periods, paged reads and return
 * addresses by comparing whole lists of answers. For the pay periods the order of calls matters:
 * `rnLoadPeriods` leaves what it read in its module, and `rnPeriodFor`, `rnPeriodStep` and
 * `RN_SHEETS_ERROR` answer from there. The day that ends a week is shared in the same way. The
 * paged reads get query builders that note each request, so the requests can be compared as well
 * as the rows.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import type { Client } from '../../public/data/index.ts'
import { rnReturnAddress } from '../../public/session/nav/address.ts'
import {
  isHanded,
  rnCompleted,
  rnInternalLabel,
  rnInternalName,
  rnKindLabel,
  rnKindWord,
  rnVoid,
} from '../../public/session/documents/documents.ts'
import { isLive, rnFetchAll } from '../../public/data/paged.ts'
import {
  RN_SHEETS_ERROR,
  rnLoadPeriods,
  rnPeriodFor,
  rnPeriodLabel,
  rnPeriodStep,
} from '../../public/session/dates/periods.ts'
import { rnSetWeekEnd } from '../../public/session/dates/dates.ts'
import {
  rnCanWork,
  rnConfigured,
  rnIsAdmin,
  rnLevel,
  rnPot,
  rnRepsTerritory,
  rnRoleLabel,
} from '../../public/session/login/roles.ts'
import { rnTabs } from '../../public/session/nav/tabs.ts'

// The answers stand in the order in which the body collects them. An unknown role is shown by its
// own name and gets no rights. `constructor` is such a role, but also a name that plain objects
// inherit, so a bare lookup in an object would find a function there.
test.each([
  ['admin', 'Super Admin', true, 'distributor', true, true],
  ['super_admin', 'Super Admin', true, 'distributor', true, true],
  ['distributor_admin', 'Distributor Admin', true, 'distributor', true, true],
  ['sales_manager', 'Sales Manager', false, 'distributor', true, true],
  ['fieldhand', 'Fieldhand', false, 'territory', true, true],
  ['driver', 'Driver', false, null, false, false],
  ['warehouse_manager', 'Warehouse Manager', false, null, false, false],
  ['manager', 'Account Manager', false, null, false, false],
  ['advisor', 'Advisor', false, null, false, false],
  ['parts', 'Parts', false, null, false, false],
  ['constructor', 'constructor', false, null, false, false],
  [null, '', false, null, false, false],
])('the role %s', (role, ...answers) => {
  expect([rnRoleLabel(role), rnIsAdmin(role), rnLevel(role), rnCanWork(role), rnRepsTerritory(role)]).toEqual(answers)
})

test('a store is set up by what somebody chose, not by defaults', () => {
  // Neither `po_required: true` nor `active: false` makes this store count as set up. A markup of
  // 0 does and a null one does not, so the check has to ask for null, not for a falsy value.
  const bare = {
    id: '1',
    account_id: '2',
    account_type_id: '3',
    po_required: true,
    active: false,
    terms: '',
    markup: null,
  }
  expect([
    rnConfigured(null),
    rnConfigured(bare),
    rnConfigured({ ...bare, markup: 0 }),
    rnConfigured({ ...bare, terms: 'COD' }),
  ]).toEqual([false, false, true, true])
  expect([' Spiff ', 'spiff', 'Rebate', 'Ford', '', null].map(rnPot)).toEqual([
    'spiff',
    'oem',
    'rebate',
    'oem',
    'oem',
    'oem',
  ])
})

test('documents by their words and their state', () => {
  expect(['product', 'oem', 'credit', null].map(kind => [rnKindLabel(kind), rnKindWord(kind)])).toEqual([
    ['Invoice', 'invoice'],
    ['OEM slip', 'OEM slip'],
    ['Credit memo', 'credit memo'],
    ['Invoice', 'invoice'],
  ])
  const done = { status: 'signed', signed_on_paper: true, delivered_at: '2026-01-01' }
  // The three variants after the first change one condition each: completed needs paper, a
  // delivery time and no voiding. Void follows from `voided_at` or from the status alone, and a
  // null document is neither.
  expect(
    [
      done,
      { ...done, voided_at: 'x' },
      { ...done, delivered_at: null },
      { ...done, signed_on_paper: false },
      { status: 'void' },
      null,
    ].map(doc => [rnCompleted(doc), rnVoid(doc)]),
  ).toEqual([
    [true, false],
    [false, true],
    [false, false],
    [false, false],
    [false, true],
    [false, false],
  ])
  // A delivered document counts as handed over, even if its signature was cleared: the goods have changed hands.
  expect([{ delivered_at: '2026-01-01' }, { status: 'issued' }].map(isHanded)).toEqual([true, false])
  expect([rnInternalLabel('promo'), rnInternalLabel(null), rnInternalName('North', 'writeoff')]).toEqual([
    'Promo',
    '',
    'North Throw-away',
  ])
})

describe('tabs', () => {
  const of = (...login: Parameters<typeof rnTabs>) =>
    rnTabs(...login).map(tab => `${tab.label} ${tab.page.replace('.html', '')}${tab.query}`)
  test('a rep’s carry the territory on screen, else the own one', () => {
    // The second argument wins over the third, so `home` appears nowhere. The `&` has to become
    // `%26`, or the value would end at `x` and another parameter would begin.
    expect(of('fieldhand', 'x&y', 'home')).toEqual([
      'Home app',
      'Accounts accounts?t=x%26y',
      'Inventory stock?t=x%26y',
      'Calendar calendar?t=x%26y',
      'Visits visit?t=x%26y',
      'Invoices invoice?t=x%26y',
      'Incentives spiffs?t=x%26y',
      'Check-in checkin?t=x%26y',
    ])
    expect(of('distributor_admin', null, '32')[1]).toBe('Accounts accounts?t=32')
  })
  test('above every territory, the organisation’s views stand in', () => {
    // The null third argument picks these views, although the second one names `01`. Both roles
    // share the list, and the distributor admin gets the warehouse on top of it.
    const admin = [
      'Home app',
      'Accounts accounts',
      'Inventory app?v=orginv',
      'Calendar app?v=orgcal',
      'Visits visit',
      'Invoices app?v=orginvoice',
      'Incentives spiffs',
      'Check-in checkin',
    ]
    expect(of('distributor_admin', '01', null)).toEqual([...admin, 'Warehouse warehouse'])
    expect(of('sales_manager', '01', null)).toEqual(admin)
    expect(of('driver', '01', '01')).toEqual(['Warehouse warehouse', 'Help help'])
  })
})

describe('pay periods', () => {
  const sheets = [
    ['T1', '2026-09-11'],
    ['T1', '2026-09-25'],
    ['T2', '2026-09-18'],
    ['T2', '2026-09-25'],
  ]
  type Failure = { message: string } | null
  const load = (
    rows: string[][],
    began: string | null,
    error: Failure = null,
    noBeginning: Failure = null,
    territories: Record<string, string> = {},
  ) => {
    const answers: Record<string, unknown> = {
      rn_week_checkins: {
        data: error
          ? null
          : rows.map(([territory_id, week_ending]) => ({
              territory_id,
              week_ending,
              submitted_at: week_ending,
            })),
        error,
      },
      rn_distributor_settings: { data: { periods_began_on: began }, error: noBeginning },
      territories: {
        data: Object.entries(territories).map(([id, periods_began_on]) => ({ id, periods_began_on })),
        error: null,
      },
    }
    const chain = (answer: unknown): unknown =>
      new Proxy(
        {},
        {
          // Every member but `then` gives a function that returns another such proxy, so the
          // loader can chain whatever it likes. `await` calls `then` and waits for its callback;
          // the general branch would never call back, and the load would hang.
          get: (_, member) =>
            member === 'then'
              ? (go: (value: unknown) => unknown) => Promise.resolve(answer).then(go)
              : () => chain(answer),
        },
      )
    const client = { from: (table: string) => chain(answers[table]) }
    return rnLoadPeriods(client as unknown as Client, 'd')
  }
  const say = (week: string, territory?: string) => {
    const period = rnPeriodFor(week, territory)
    return [period.start, period.end, period.list.map(day => day.slice(5)).join(' '), rnPeriodLabel(period)]
  }
  // Tests below load other sheets and the periods outlive a test, so each one starts from these
  // again. The returned promise makes the runner wait for the load.
  beforeEach(() => load(sheets, '2026-08-29'))

  // A period runs from the day after one close to the next. T1 closed on 9/11 and 9/25, so its
  // week of 9/18 lies in 9/12 to 9/25; with no territory named, T2's close on 9/18 cuts that in
  // two. After the last close a period stays open and grows with the week asked for. A null last
  // column means the same answer for both.
  test.each([
    ['2026-09-04', ['2026-08-29', '2026-09-11', '09-04 09-11', '2 weeks ending'], null],
    [
      '2026-09-18',
      ['2026-09-12', '2026-09-25', '09-18 09-25', '2 weeks ending'],
      ['2026-09-12', '2026-09-18', '09-18', 'Week ending'],
    ],
    [
      '2026-09-25',
      ['2026-09-12', '2026-09-25', '09-18 09-25', '2 weeks ending'],
      ['2026-09-19', '2026-09-25', '09-25', 'Week ending'],
    ],
    ['2026-10-02', ['2026-09-26', '2026-10-02', '10-02', 'Open — week ending'], null],
    ['2026-10-09', ['2026-09-26', '2026-10-09', '10-02 10-09', 'Open — 2 weeks ending'], null],
  ])('asked for %s', (week, own, everybody) => {
    expect(say(week, 'T1')).toEqual(own)
    expect(say(week)).toEqual(everybody ?? own)
  })

  test('step from close to close, then by weeks', () => {
    // Going back lands on the day before the period starts: 9/4 lies in 8/29 to 9/11, which gives
    // 8/28. After the last close only the week is left to go by, so 9/25 moves on to 10/2.
    expect(
      [
        ['2026-10-02', -1],
        ['2026-09-25', -1],
        ['2026-09-04', -1],
        ['2026-09-25', 1],
      ].map(([day, dir]) => rnPeriodStep(String(day), Number(dir))),
    ).toEqual(['2026-09-25', '2026-09-18', '2026-08-28', '2026-10-02'])
    // Seven days after 9/25 is a Friday, so with weeks that end on Saturday the step goes on to
    // 10/3. The setting is put back before the comparison, because a failed one would leave it to
    // later tests.
    rnSetWeekEnd(6)
    const next = rnPeriodStep('2026-09-25', 1)
    rnSetWeekEnd(5)
    expect(next).toBe('2026-10-03')
  })

  test('without a known beginning a week stands alone', async () => {
    await load(
      [
        ['T1', '2026-09-11'],
        ['T1', '2026-09-25'],
      ],
      null,
    )
    expect(say('2026-09-04')).toEqual(['2026-09-04', '2026-09-11', '09-04', 'Week ending'])
    expect(say('2026-09-18')).toEqual(['2026-09-12', '2026-09-25', '09-18 09-25', '2 weeks ending'])
    await load([], '2026-08-29')
    // From 8/29 on, the weeks end on 9/4, 9/11, 9/18, 9/25 and 10/2, which makes five.
    expect(say('2026-10-02')[3]).toBe('Open — 5 weeks ending')
    // A week from before the first period stands alone, too.
    expect(say('2026-08-21')).toEqual(['2026-08-21', '2026-08-21', '08-21', 'Open — week ending'])
    expect(rnPeriodLabel(null)).toBe('Week ending')
  })

  test('a territory begins with its own first week, unless the distributor has a day for them all', async () => {
    // By 9/25, T1 has three week ends since 9/5 and T2 has one since 9/19. With no territory
    // named, the earliest beginning counts.
    const own = { T1: '2026-09-05', T2: '2026-09-19' }
    await load([], null, null, null, own)
    expect(say('2026-09-25', 'T1')[3]).toBe('Open — 3 weeks ending')
    expect(say('2026-09-25', 'T2')[3]).toBe('Open — week ending')
    expect(say('2026-09-25')[0]).toBe('2026-09-05')
    await load([], '2026-09-12', null, null, own)
    expect(['T1', 'T2'].map(territory => say('2026-09-25', territory)[0])).toEqual(['2026-09-12', '2026-09-12'])
  })

  test.each(['', 'soon'])('what is no date ("%s") stands alone, too', week => {
    expect(say(week)).toEqual([week, week, week.slice(5), 'Open — week ending'])
  })

  test('a failed read leaves its reason, so that nobody closes a week on the strength of it', async () => {
    // An imported binding is live, so `RN_SHEETS_ERROR` shows what the latest load put there. The
    // sheets fail first, then the distributor's settings.
    await load([], null, { message: 'no such thing' })
    expect(RN_SHEETS_ERROR).toBe('no such thing')
    await load([], null, null, { message: 'nor this' })
    expect(RN_SHEETS_ERROR).toBe('nor this')
  })
})

describe('paged reads', () => {
  // The rows are the numbers from 0, so a gap or a page out of order shows at once. `failAt` is a
  // page counted from 1, while `copiedAt` is the first row of a page.
  const table = (rows: number, { failAt = Infinity, copiedAt = -1 } = {}) => {
    const asked: string[] = []
    let answered = 0
    /** For each request, how many answers had come before it was sent. The size of this set is the number of waits. */
    const begun = new Set<number>()
    const make = () => {
      const orders: string[] = []
      const query = {
        order: (column: string) => (orders.push(column), query),
        range: async (from: number, to: number) => {
          asked.push(`${orders.join()} ${from}-${to}`)
          begun.add(answered)
          // Requests that are sent together note the same `answered`, because none is counted
          // before this wait is over. They add one entry to `begun` between them.
          await Promise.resolve()
          answered += 1
          if (from / 1000 + 1 === failAt) return { data: null, error: { message: 'gone' }, statusText: '' }
          return {
            data: Array.from({ length: Math.max(0, Math.min(rows, to + 1) - from) }, (_, i) => from + i),
            error: null,
            statusText: from === copiedAt ? 'cached' : 'OK',
          }
        },
      }
      return query as unknown as PromiseLike<{ data: number[]; error: null; statusText: string }>
    }
    return { make, asked, begun }
  }
  // A page holds 1000 rows, and only one that is not full proves the end: 999 rows take one
  // request, but 3000 need an empty fourth page. Twelve pages in five waits show that some are
  // asked for at the same time.
  test.each([
    [0, 1],
    [999, 1],
    [1999, 2],
    [3000, 3],
    [11_358, 5],
  ])('%i rows in %i waits', async (rows, waits) => {
    const { make, asked, begun } = table(rows)
    const { data, error } = await rnFetchAll(make, ['a', 'b'])
    expect([data, error, begun.size, asked[0]]).toEqual([[...Array(rows).keys()], null, waits, 'a,b 0-999'])
  })
  test('one page out of the device’s copy makes the whole reading one', async () => {
    const readings = [table(3000), table(3000, { copiedAt: 1000 })].map(({ make }) => rnFetchAll(make))
    expect((await Promise.all(readings)).map(isLive)).toEqual([true, false])
  })
  // The first page has the ids 0 to 999. `rn_invoices` goes on after the last of them, so its
  // second range starts at 0 again. Under another order the last id would not tell which rows are
  // still to come.
  test.each([
    ['rn_invoices', '', ['after - 0-999', 'after 999 0-999']],
    // These are asked for by position, and not by the last row: the device finds its copies by the whole address.
    ['rn_visits', '', ['after - 0-999', 'after - 1000-1999']],
    ['rn_invoices', '?order=doc_date', ['after - 0-999', 'after - 1000-1999']],
  ])('%s%s in pages', async (table, order, pages) => {
    const asked: string[] = []
    await rnFetchAll(() => {
      let after = '-'
      const query = {
        method: 'GET',
        url: new URL(`http://x/rest/v1/${table}${order}`),
        order: () => query,
        gt: (_: string, id: number) => ((after = String(id)), query),
        range: async (from: number, to: number) => {
          asked.push(`after ${after} ${from}-${to}`)
          const data = Array.from({ length: asked.length === 1 ? 1000 : 3 }, (_, id) => ({ id }))
          return { data, error: null, statusText: 'OK' }
        },
      }
      return query as unknown as PromiseLike<{ data: { id: number }[]; error: null; statusText: string }>
    })
    expect(asked).toEqual(pages)
  })
  test('a failure ends the read with what was read before it', async () => {
    expect(
      await rnFetchAll(table(5000, { failAt: 3 }).make).then(({ data, error }) => [data.length, error?.message]),
    ).toEqual([2000, 'gone'])
    expect(
      await rnFetchAll(() => {
        throw new Error('broken')
      }),
    ).toMatchObject({ data: [], error: { message: 'broken' } })
  })
})

// A good address is a page in the same folder, with or without query and hash. It may arrive plain
// or percent-encoded, and both forms have to give the same plain answer.
test.each([
  ['calendar.html?t=12&w=2026-09-25#day', true],
  ['accounts.html', true],
  ['https://elsewhere.example/app.html', false],
  ['//elsewhere.example', false],
  ['/app.html', false],
  ['../app.html', false],
  ['help/app.html', false],
  ['app.html\n//x', false],
  ['javascript:alert(1)', false],
])('the way back to %s', (from, good) => {
  expect([from, encodeURIComponent(from)].map(rnReturnAddress)).toEqual(good ? [from, from] : [null, null])
  // The last escape is cut short, and `decodeURIComponent` throws on that; the answer still has to
  // be null.
  expect(rnReturnAddress('app.html?a=%E0%A4%A')).toBe(null)
})
