/*
 * Follows a supplier order from the demand of the territories to the table that is sent out. weeks
 * yields three windows that all start on the day asked, orderLines turns the demand in those
 * windows, special orders and warehouse stock into one line a product, and orderRows lays the
 * lines out as a table. Product spelling, description and case size come from the catalogue, which
 * rnLoadCanon must have filled before the lines are built.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest'
import type { Client } from '../../public/data/index.ts'
import {
  casesUp,
  orderLines,
  orderRows,
  type Demand,
  type OrderInputs,
  type OrderLine,
  type SpecialOrder,
} from '../../public/order/lines.ts'
import { weeks } from '../../public/order/weeks.ts'
import { rnLoadCanon } from '../../public/session/index.ts'
import { plainOf } from '../../public/session/workbook/paste.ts'

// Imports run before ordinary statements, so the stub is hoisted to have a location in place while
// the imported modules load.
vi.hoisted(() => vi.stubGlobal('location', new URL('http://localhost/')))

// Both ends count, so Monday to Friday is 5 days. Asked on a Friday, the first week runs on to the
// next one and has 8.
test.each([
  // asked on, first week's end, its days: weeks end on Friday
  ['2026-09-28', '2026-10-02', 5],
  ['2026-10-01', '2026-10-02', 2],
  ['2026-10-02', '2026-10-09', 8],
  ['2026-10-03', '2026-10-09', 7],
  ['2026-10-30', '2026-11-06', 8],
])('the three weeks ahead of %s all begin on that day', (today, end, days) => {
  const ahead = weeks(today)
  expect(ahead.map(({ from }) => from)).toEqual([today, today, today])
  // The windows are cumulative, not side by side: from Monday they span 5, 12 and 19 days.
  expect([ahead[0]!.end, ahead.map(week => week.days)]).toEqual([end, [days, days + 7, days + 14]])
  expect(ahead[0]!.label).toBe(`Wk ${end.slice(5, 7)}/${end.slice(8)}`)
})

test('whole cases are bought, whatever is lacking', () => {
  // A missing case size counts as single units, so 2.2 becomes 3, and nothing lacking stays 0
  // instead of becoming a case.
  expect(
    [
      [13, 12],
      [5, 12],
      [12, 12],
      [2.2, null],
      [2.2, 1],
      [0, 12],
    ].map(([qty, size]) => casesUp(qty!, size!)),
  ).toEqual([24, 12, 12, 3, 3, 0])
})

describe('the lines of an order', () => {
  beforeAll(async () => {
    const rows = [{ id: 'k', part_no: 'K7-5', part_short: 'K7', description: 'Chain lube', case_qty: 12, oem: ' ' }]
    // The query returns itself from select and order, so the calls can be chained, and range ends
    // the chain with the single row.
    const query = { select: () => query, order: () => query, range: () => Promise.resolve({ data: rows, error: null }) }
    await rnLoadCanon({ from: () => query } as unknown as Client)
  })

  /** Ordered, expected, on the van. */
  type Figures = [committed: number, forecast: number, on_hand: number]
  const of = (part_no: string, [committed, forecast, on_hand]: Figures): Demand => ({
    part_no,
    description: 'As told',
    case_qty: null,
    committed,
    forecast,
    on_hand,
  })
  // One entry stands for each window; null is a window in which the territory needs nothing.
  const through = (...figures: (Figures | null)[]): Demand[][] => figures.map(one => (one ? [of('Z9', one)] : []))
  const special = (values: Partial<SpecialOrder>): SpecialOrder => ({
    id: 's',
    product_id: null,
    part_no: 'Z9',
    description: null,
    qty: 5,
    status: 'approved',
    account_name: 'Ridge',
    needed_by: null,
    ...values,
  })
  const build = (asked: Partial<OrderInputs>, typed: OrderLine[] = []) =>
    orderLines(
      { territories: [], specials: [], warehouseStock: new Map(), isWhole: true, ...asked },
      weeks('2026-09-28'),
      typed,
    )

  // What a window lacks is ordered plus expected minus the van's stock, and `wk` holds the rise
  // from one window to the next. Lacks of 4, 2 and 5 give 4, 0 and 3. `need` is what the last
  // window lacks, here 5, so it can differ from the sum of the weeks.
  test.each<[string, Demand[][], number[] | null, number]>([
    ['the van covers open orders, then the calls ahead', through([4, 0, 7], [4, 3, 7], [4, 6, 7]), [0, 0, 3], 3],
    ['a van below nothing is an empty one', through([2, 1, -5], [2, 1, -5], [2, 1, -5]), [3, 0, 0], 3],
    ['what only the first week lacks is not bought', through([0, 4, 0], [0, 4, 0], null), null, 0],
    ['a week that lacks less than the one before adds nothing', through([0, 4, 0], [0, 2, 0], [0, 5, 0]), [4, 0, 3], 5],
    ['tenths add up exactly', through([0.1, 0, 0], [0.3, 0, 0], [0.3, 0, 0]), [0.1, 0.2, 0], 0.3],
  ])('%s', (_, windows, wk, need) => {
    const [line] = build({ territories: [{ name: '12', windows }] })
    // The weeks are rounded before comparing, but `need` must be exact.
    expect(line ? line.wk.map(units => Number(units.toFixed(6))) : null).toEqual(wk)
    expect(line?.need ?? 0).toBe(need)
  })

  test('territories, special orders and the shelf meet in one line a product, however it is spelled', () => {
    const [line, ...more] = build({
      territories: [
        { name: '12', windows: [[], [of('K7-5', [2, 0, 0])], [of('K7-5', [2, 0, 0])]] },
        { name: '14', windows: [[of('k7', [20, 0, 0])], [of('k7', [20, 0, 0])], [of('k7', [20, 0, 0])]] },
      ],
      specials: [
        special({ part_no: 'lube', product_id: 'k' }),
        special({ part_no: 'K7', qty: 100, status: 'requested' }),
      ],
      warehouseStock: new Map([['K7-5', 3]]),
    })
    expect(more).toEqual([])
    // Territory 12 lacks 2 from the second week on and territory 14 lacks 20 from the first, hence
    // 20, 2 and 0. Adding the approved 5 and taking off the 3 on the shelf makes 24, exactly two
    // cases. The requested 100 is listed with the line but not bought.
    expect(line).toMatchObject({
      part_no: 'K7-5',
      description: 'Chain lube',
      cq: 12,
      oem: false,
      wk: [20, 2, 0],
      special: 5,
      wh: 3,
      need: 24,
      suggested: 24,
      order: '24',
      own: false,
    })
    expect([...line!.terr]).toEqual([
      ['Wk 10/09 · 12', 2],
      ['Wk 10/02 · 14', 20],
    ])
    expect(line!.specials).toHaveLength(2)
  })

  test.each<[string, number[], number]>([
    ['is free for nobody else', [9], 3],
    ['is bought anew where the shelf lacks it', [1], 11],
    ['is not missed where nobody has ever counted', [], 7],
  ])('what is set aside %s', (_, counted, need) => {
    const asked = {
      territories: [{ name: '12', windows: through(null, null, [7, 0, 0]) }],
      specials: [special({ status: 'fulfilled' })],
      warehouseStock: new Map(counted.map(qty => ['Z9', qty])),
    }
    // The fulfilled 5 are still on the shelf, so of 9 only 4 are free and 7 wanted leave 3. With 1
    // counted the sum is 7 + 5 - 1 = 11. Without a count the 5 are left out altogether.
    expect(build(asked)).toMatchObject([{ need, special: 0 }])
  })

  test('a typed quantity stays as long as somebody waits for the part, or could not be asked', () => {
    const lacks = { territories: [{ name: '12', windows: through(null, null, [3, 0, 0]) }] }
    const typed = build(lacks).map(line => ({ ...line, own: true, order: '30' }))
    // Demand that the shelf covers, or a special order not yet approved, keeps a typed line alive.
    // With no demand the line goes, unless `isWhole` is false, since then the silence proves
    // nothing.
    const asks: [Partial<OrderInputs>, string[]][] = [
      [lacks, ['30']],
      [{ ...lacks, warehouseStock: new Map([['Z9', 9]]) }, ['30']],
      [{ specials: [special({ status: 'requested' })] }, ['30']],
      [{}, []],
      [{ isWhole: false }, ['30']],
    ]
    for (const [asked, orders] of asks) expect(build(asked, typed).map(({ order }) => order)).toEqual(orders)
    // The same request makes no line by itself when nothing was typed.
    expect(build({ specials: [special({ status: 'requested' })] })).toEqual([])
  })

  test('go to the supplier as a table, sorted by their numbers', () => {
    const lines = build({
      specials: [
        special({ part_no: 'Z10', description: 'Two\nlines', qty: 1.5 }),
        special({ part_no: 'Z9' }),
        special({ part_no: 'K7' }),
      ],
    })
    // A typed quantity is not rounded up to cases: 18 of a 12-pack prints as 1.5. The Cases cell
    // stays empty where no case size is known.
    lines[0]!.order = '18'
    expect(plainOf(orderRows(lines))).toBe(
      'Part\tDescription\tOrder\tCases\nK7-5\tChain lube\t18\t1.5\nZ9\t\t5\t\nZ10\tTwo lines\t2\t',
    )
  })
})
