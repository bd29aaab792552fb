import { createClient } from '@supabase/supabase-js'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { budgetOf, fiscalStart } from '../../public/accounts/budget/months.ts'
import { noteSaved, saveCard, type RecordCard } from '../../public/accounts/record/cards.ts'
import { incTriplet, shelf, type Line } from '../../public/accounts/shelf/lines.ts'
import { pmoney, priceRow } from '../../public/accounts/shelf/pricing.ts'
import { shelfTable } from '../../public/accounts/shelf/rows.ts'
import { saveShelf, shelfNow, type LineToSave } from '../../public/accounts/shelf/save.ts'
import { page, type Account, type Product, type ShelfLine } from '../../public/accounts/state.ts'

type Row = Record<string, unknown>

/** Stands in for the database, with two tables. `lose`: the method of the next request whose answer gets lost after its write has landed. */
const server = vi.hoisted((): { tables: Record<string, Row[]>; lose: string } => {
  vi.stubGlobal('location', new URL('http://localhost/'))
  vi.stubGlobal('addEventListener', () => {})
  // The client library asks for a WebSocket, and never opens it.
  vi.stubGlobal('WebSocket', class {})
  return { tables: {}, lose: '' }
})

function lost(method: string): Response | undefined {
  if (method !== server.lose) return undefined
  server.lose = ''
  return Response.json({ message: 'nothing answered' }, { status: 503 })
}

/** Answers `rn_rows_save`, but doesn't check whether somebody else has changed the same: `tests/backend/forms.test.ts` tests that. */
function saveRows({
  p_table,
  p_rows,
}: {
  p_table: string
  p_rows: (Record<'key' | 'changes' | 'rest', Row> & { gone?: true })[]
}) {
  const gone = p_rows.filter(row => row.gone).map(({ key }) => key.id)
  server.tables[p_table] = server.tables[p_table]!.filter(({ id }) => !gone.includes(id))
  const table = server.tables[p_table]
  const kept = p_rows.filter(row => !row.gone)
  const rows = kept.map(({ key, changes, rest }) => {
    const row = table.find(({ id }) => id === key.id)
    if (!row) table.push({ ...rest, ...changes, ...key })
    return row ? Object.assign(row, changes) : table.at(-1)
  })
  return lost('POST') ?? Response.json({ rows })
}

const answer: typeof fetch = async (input, init) => {
  const url = new URL(input as string)
  const table = url.pathname.split('/').at(-1)!
  const method = init?.method ?? 'GET'
  if (table === 'rn_rows_save') return saveRows(JSON.parse(init!.body as string))
  const rows = server.tables[table]!
  const ids = url.searchParams
    .get('id')
    ?.replace(/^(eq\.|in\.\()|\)$/g, '')
    .split(',')
  const chosen = rows.filter(row => !ids || ids.includes(row.id as string))
  let found = chosen
  if (method === 'DELETE') server.tables[table] = rows.filter(row => !chosen.includes(row))
  if (method === 'PATCH') for (const row of chosen) Object.assign(row, JSON.parse(init!.body as string))
  if (method === 'POST') {
    found = [JSON.parse(init!.body as string) as Row | Row[]].flat()
    const isSecond =
      table === 'rn_spiff_changes' && rows.some(row => row.account_product_id === found[0]!.account_product_id)
    if (isSecond) return Response.json({ code: '23505', message: 'one is open' }, { status: 409 })
    server.tables[table] = [...rows.filter(row => !found.some(({ id }) => id === row.id)), ...found]
  }
  return lost(method) ?? Response.json(found)
}
vi.mock('../../public/page/client.ts', () => ({
  client: createClient('http://localhost', 'key', { global: { fetch: (...call) => answer(...call) } }),
}))

const account = { id: 'store', distributor_id: 'd' } as Account
const aLine = (id: string, more: Partial<ShelfLine> = {}) => ({ id, part_no: id, sort: 0, ...more }) as ShelfLine
const stored = () => server.tables.rn_account_products!.map(({ part_no }) => part_no)
const card: RecordCard<LineToSave[]> = { state: shelfNow, save: (...step) => saveShelf(...step, () => {}) }
const save = () => saveCard(card, account)

/** Sets up the page as it stands once a store's record is open. */
function open(rows: ShelfLine[]): void {
  server.tables = { rn_account_products: structuredClone(rows) as Row[], rn_spiff_changes: [] }
  Object.assign(server, { lose: '' })
  Object.assign(shelf, {
    of: account.id,
    SHELF: structuredClone(rows),
    SHELF_LIVE: new Map(rows.map(row => [row.id, incTriplet(row)])),
    SPIFF_PENDING: new Map(),
    SPIFF_SHOWN: new Map(),
  })
  noteSaved(card, shelfNow())
}

beforeEach(() => {
  Object.assign(page, { ME: { id: 'rep' }, SPIFF_HOLD: false, PRODUCT_BY: new Map(), PRODUCT_LOOSE: new Map() })
  open([])
})

test('every spelling of a part that stands twice is marked, in one pass over the shelf', () => {
  const lookUps = (lines: number) => {
    const look = vi.fn<(part: string) => Product | undefined>()
    page.PRODUCT_BY = Object.assign(new Map<string, Product>(), { get: look })
    shelf.SHELF = Array.from({ length: lines }, (_, i) => ({ part_no: `P${i}` }))
    shelfTable()
    return look.mock.calls.length
  }
  expect(lookUps(300)).toBeLessThanOrEqual(10 * lookUps(30))

  shelf.SHELF = ['ab-1', 'C2', ' AB-1 ', '', ''].map((part_no): Line => ({ part_no }))
  expect(
    shelfTable()
      .markup.split('<tr data-srow')
      .slice(1)
      .map(row => row.includes('dupe')),
  ).toEqual([true, false, true, false, false])
})

describe('a save', () => {
  test('takes off a new line whose answer was lost', async () => {
    open([aLine('A')])
    shelf.SHELF.push({ part_no: 'NEW' })
    server.lose = 'POST'
    expect((await save()).failed).toContain('nothing answered')
    expect(stored()).toEqual(['A', 'NEW'])
    shelf.SHELF.pop()
    expect([(await save()).failed, stored()]).toEqual([undefined, ['A']])
  })

  test('sends what was changed since an answer was lost, typed back or on a new line that pays by approval', async () => {
    page.SPIFF_HOLD = true
    open([aLine('A', { par: 6 })])
    shelf.SHELF[0]!.par = 8
    shelf.SHELF.push({ part_no: 'NEW', advisor_incentive: 5 })
    server.lose = 'POST'
    await save()
    shelf.SHELF[0]!.par = 6
    shelf.SHELF[1]!.advisor_incentive = 7
    expect(await save()).toEqual({
      note: '1 incentive change sent for approval — invoicing keeps the current spiff until it is approved.',
    })
    expect(server.tables.rn_account_products).toMatchObject([
      { part_no: 'A', par: 6 },
      { part_no: 'NEW', advisor_incentive: 5 },
    ])
    expect(server.tables.rn_spiff_changes!.map(row => row.new_advisor)).toEqual([7])
  })

  test('leaves what the store has changed meanwhile, but for the figures that were typed here', async () => {
    open([aLine('A', { retail_price: 45 })])
    const mark = { name: 'Max', from: null }
    Object.assign(server.tables.rn_account_products![0]!, {
      retail_price: 50,
      labor_time: 2,
      shop_edits: { retail_price: mark, labor_time: mark },
    })
    shelf.SHELF[0]!.retail_price = 60
    await save()
    expect(server.tables.rn_account_products).toMatchObject([
      { retail_price: 60, labor_time: 2, shop_edits: { labor_time: mark } },
    ])
    expect(server.tables.rn_account_products![0]!.shop_edits).not.toHaveProperty('retail_price')
  })

  test('asks for the incentives that were typed, not for those that an approval has changed under a line in use', async () => {
    page.SPIFF_HOLD = true
    open([aLine('A', { advisor_incentive: 5 })])
    server.tables.rn_account_products![0]!.advisor_incentive = 4
    for (const par of [7, 8]) {
      shelf.SHELF[0]!.par = par
      expect(await save()).toEqual({ note: '' })
    }
    shelf.SHELF[0]!.advisor_incentive = 6
    await save()
    expect([
      server.tables.rn_spiff_changes!.map(row => row.new_advisor),
      server.tables.rn_account_products,
    ]).toMatchObject([[6], [{ par: 8, advisor_incentive: 4 }]])
  })

  test('brings a line back that was taken off elsewhere only if it was changed here, and without incentives that nobody approved', async () => {
    page.SPIFF_HOLD = true
    open([aLine('A', { advisor_incentive: 5 }), aLine('B', { sort: 1 }), aLine('C', { sort: 2 })])
    const asked = { id: 'r', part_no: 'A', old: [5, null, null], new: [6, null, null] }
    shelf.SPIFF_SHOWN.set('A', asked)
    server.tables.rn_account_products = []
    Object.assign(shelf.SHELF[0]!, { advisor_incentive: 6, par: 3 })
    shelf.SHELF.reverse()
    await save()
    expect(server.tables.rn_account_products).toMatchObject([{ part_no: 'A', par: 3, advisor_incentive: 5 }])
  })

  test('writes what stood there when it began', async () => {
    page.SPIFF_HOLD = true
    open([aLine('A', { par: 6 })])
    shelf.SHELF[0]!.par = 7
    const saving = save()
    shelf.SHELF[0]!.par = 77
    await saving
    expect(server.tables.rn_account_products).toMatchObject([{ par: 7 }])
  })

  test('that is repeated after its answer was lost leaves what had been approved before', async () => {
    open([aLine('A', { advisor_incentive: 5, par: 6 })])
    Object.assign(server.tables.rn_account_products![0]!, { advisor_incentive: 9, par: 7 })
    shelf.SHELF[0]!.service_label = 'Flush'
    server.lose = 'POST'
    expect((await save()).failed).toContain('nothing answered')
    shelf.SHELF[0]!.labor_time = 2
    await save()
    expect(server.tables.rn_account_products).toMatchObject([
      { advisor_incentive: 9, par: 7, service_label: 'Flush', labor_time: 2 },
    ])
  })

  test('that had no answer is made again, and does not bring back what was taken off', async () => {
    open([aLine('A'), aLine('B', { sort: 1 })])
    page.SHELVES.set(account.id, shelf.SHELF as ShelfLine[])
    shelf.SHELF = [{ ...shelf.SHELF[1]!, par: 3 }]
    server.lose = 'POST'
    expect((await save()).failed).toContain('nothing answered')
    await save()
    expect([page.SHELVES.get(account.id)!.map(({ part_no }) => part_no), stored()]).toEqual([['B'], ['B']])
  })

  test('corrects the incentive request that another tab has raised, and withdraws only one that it showed', async () => {
    page.SPIFF_HOLD = true
    open([aLine('A', { advisor_incentive: 1 }), aLine('B', { advisor_incentive: 1, sort: 1 })])
    server.tables.rn_spiff_changes = ['A', 'B'].map(id => ({
      id: `of ${id}`,
      account_product_id: id,
      part_no: id,
      old_advisor: 1,
      new_advisor: 2,
    }))
    const asked = () => server.tables.rn_spiff_changes!.map(row => [row.id, row.new_advisor])
    shelf.SHELF[0]!.advisor_incentive = 3
    expect([(await save()).failed, asked()]).toEqual([
      undefined,
      [
        ['of A', 3],
        ['of B', 2],
      ],
    ])
    shelf.SHELF[0]!.advisor_incentive = 1
    expect([(await save()).failed, asked()]).toEqual([undefined, [['of B', 2]]])
  })
})

// The database has to come to the same figures for this line, in `tests/backend/shelf.test.ts`.
test('half a cent goes up, however it was worked out', () => {
  const { incBilled, retail } = priceRow(
    { part_no: 'A', size_gallons: 1.25, qts_per_service: 6, advisor_incentive: 5.01 },
    null,
    { rate: null, markup: 0 },
  )
  expect([incBilled, retail]).toEqual([4.18, null])
  expect([1.005, 8.345, 0.1 * 3 * 0.05, 0, null].map(pmoney)).toEqual(['$1.01', '$8.35', '$0.02', '', '—'])
})

test.each([
  ['11-01', '2026-10-15', '2025-11-01'],
  ['11-01', '2026-11-01', '2026-11-01'],
  ['1-1', '2026-03-15', '2025-11-01'],
  [null, '2026-12-31', '2026-11-01'],
  ['06-31', '2026-06-29', '2025-06-30'],
  ['06-31', '2026-06-30', '2026-06-30'],
  ['02-29', '2026-03-15', '2026-02-28'],
  ['02-29', '2028-02-28', '2027-02-28'],
])('a fiscal year set to %s began, seen on %s, on %s', (setting, today, start) => {
  expect(fiscalStart(setting, today)).toBe(start)
})

test('a promo budget that is used up to the cent is not overdrawn', () => {
  const spent = [0.1, 0.2].map(amount => ({ month: '2026-11', amount, kind: 'promo' as const }))
  const lefts = (sales: number) => {
    const { months, left } = budgetOf(['2026-11', '2026-12'], [{ month: '2026-11', amount: sales }], spent, 0.04)
    return [...months.map(month => month.left), left].map(amount => (amount < 0 ? amount : Math.abs(amount)))
  }
  expect([lefts(7.5), lefts(7.25)]).toEqual([
    [0, 0, 0],
    [-0.01, -0.01, -0.01],
  ])
})
