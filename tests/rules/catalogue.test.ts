import { beforeEach, describe, expect, test, vi } from 'vitest'
import { filtered } from '../../public/catalog/list/filter.ts'
import { takenBy } from '../../public/catalog/new/names.ts'
import { currentRow, priceFor, priceText, rowsFor, type Price } from '../../public/catalog/prices.ts'
import type { Product } from '../../public/catalog/state.ts'
import type { Client } from '../../public/data/index.ts'
import type * as Canon from '../../public/session/parts/canon.ts'
import { rnCaseChips, roundToCase } from '../../public/session/parts/cases.ts'

describe('a written part number', () => {
  let canon: typeof Canon
  beforeEach(async () => {
    vi.resetModules()
    canon = await import('../../public/session/parts/canon.ts')
  })

  const catalogue = (...parts: [part_no: string, part_short?: string][]) =>
    parts.map(([part_no, part_short], i) => ({ id: String(i), part_no, part_short }))
  /** A catalogue that answers in pages, and the rows that each request began with. */
  function holding(rows: object[], breaksAt = Infinity) {
    const asked: number[] = []
    const query = {
      select: () => query,
      order: () => query,
      range(from: number, to: number) {
        asked.push(from)
        return Promise.resolve(
          from >= breaksAt
            ? { data: null, error: { message: 'gone' } }
            : { data: rows.slice(from, to + 1), error: null },
        )
      },
    }
    return { client: { from: () => query } as unknown as Client, asked }
  }

  test('means the product that is spelled so, before any that is only spelled alike', async () => {
    const loaded = await canon.rnLoadCanon(
      holding(catalogue(['0B5'], ['12'], ['B5'], ['K7-5', 'K7'], ['K9-1', 'K9'], ['K9-4', 'K9'], ['X1', '12'])).client,
    )
    expect(loaded).toBe(canon.RN_CANON_ROWS)
    const answers = [
      ' b5',
      '0b5',
      '00B5',
      'k7',
      '0K7',
      '012',
      'K9',
      '0K9',
      '12\u00a0',
      'Z9',
      '0Z9',
      'K7 -5',
      '',
      null,
    ].map(written => [written, canon.rnCanonRow(written)?.part_no ?? null, canon.rnKeyOf(written)])
    expect(answers).toEqual([
      [' b5', 'B5', 'B5'],
      ['0b5', '0B5', '0B5'],
      ['00B5', null, 'B5'],
      ['k7', 'K7-5', 'K7-5'],
      ['0K7', 'K7-5', 'K7-5'],
      ['012', null, '12'],
      ['K9', 'K9-1', 'K9-1'],
      ['0K9', null, 'K9'],
      ['12\u00a0', '12', '12'],
      ['Z9', null, 'Z9'],
      ['0Z9', null, 'Z9'],
      ['K7 -5', null, 'K7 -5'],
      ['', null, ''],
      [null, null, ''],
    ])
    expect([canon.RN_CANON_LOOSE!.get('B5'), canon.RN_CANON_LOOSE!.get('Z9')]).toEqual([null, undefined])
  })

  test('is compared without its zeros until the catalogue is there', async () => {
    expect(['0B5', '000', 12].map(canon.rnKeyOf)).toEqual(['B5', '0', '12'])
    const rows = catalogue(...Array.from({ length: 1000 }, (_, i) => [`P${i}`] as [string]))
    for (const [held, breaksAt] of [
      [[...rows, ...catalogue(['0B5'])], 1000],
      [[], Infinity],
    ] as const) {
      expect(await canon.rnLoadCanon(holding([...held], breaksAt).client)).toEqual([])
      expect([canon.RN_CANON, canon.RN_CANON_ROWS, canon.rnCanonRow('P1')]).toEqual([null, null, null])
    }
    const { client, asked } = holding(rows)
    await canon.rnLoadCanon(client)
    await canon.rnLoadCanon(client)
    expect([asked, canon.rnCanonRow('p999')?.id]).toEqual([[0, 1000], '999'])
  })
})

test.each([
  // quantity, pieces in a case, rounded down to whole cases, rounded up, and the button that is highlighted
  [0, 12, null, 12, null],
  [1, 12, 0, 12, null],
  [11, 12, 0, 12, 'up'],
  [12, 12, 0, 24, null],
  [14, 12, 12, 24, 'down'],
  [22, 12, 12, 24, 'up'],
  [24, 12, 12, 36, null],
  [2.5, 12, 0, 12, null],
  [5, 1, 4, 6, 'up'],
  [1, 2, 0, 2, 'up'],
  ['x', 12, null, 12, null],
  [-12, 12, null, 0, null],
  [-5, 12, -12, 0, null],
  [-24, 12, null, null, null],
  [5, null, null, null, null],
  [5, 0, null, null, null],
])('%s of a part with %s in a case', (qty, size, down, up, glows) => {
  expect([roundToCase(qty, size, -1), roundToCase(qty, size, 1)]).toEqual([down, up])
  const chips = rnCaseChips(qty, size, { glow: true })
  const drawn = chips ? chips.markup.match(/<button.*?<\/button>/g)! : []
  const offered = [down, up].filter(to => to !== null)
  expect(drawn.map(chip => /data-rn-case="([^"]*)"/.exec(chip)![1])).toEqual(offered.map(String))
  expect(drawn.filter(chip => chip.includes('near')).map(chip => (chip.includes('▲') ? 'up' : 'down'))).toEqual(
    glows ? [glows] : [],
  )
  expect(rnCaseChips(qty, size)).not.toMatchObject({ markup: expect.stringContaining('near') })
})

test('the buttons say how many cases they lead to', () => {
  const titles = (qty: number) =>
    [...(rnCaseChips(qty, 12) || { markup: '' }).markup.matchAll(/title="(.*?)">(.*?)</g)].map(([, title, label]) => [
      title,
      label,
    ])
  expect(titles(12)).toEqual([
    ['Down to nothing — takes the line off', '▼ 0'],
    ['Up to 2 cases', '▲ 24'],
  ])
  expect(titles(18)).toEqual([
    ['Down to 1 case', '▼ 12'],
    ['Up to 2 cases', '▲ 24'],
  ])
})

const price = (price_list_id: string, effective_from: string, amount: number | null): Price => ({
  id: effective_from,
  price_list_id,
  product_id: '1',
  price: amount,
  price_source: null,
  advisor_spiff: null,
  tech_spiff: null,
  effective_from,
})

test('a part number is taken whatever its capitals and blanks, and not by one with other zeros', () => {
  const products = ['K7-5', '0012'].map(part_no => ({ id: part_no, part_no, part_short: null }))
  expect(['k7-5 ', 'K7 - 5', '12'].map(part => takenBy(products, part)?.id)).toEqual(['K7-5', 'K7-5', undefined])
})

test('the price in force is the last that has begun, whatever came later or on other lists', () => {
  const prices = [
    price('a', '2026-09-26', 5),
    price('b', '2026-09-01', 9),
    price('a', '2026-09-25', 4),
    price('a', '1900-01-01', 3),
  ]
  expect(rowsFor(prices, 'a').map(row => row.price)).toEqual([3, 4, 5])
  expect(['2026-09-24', '2026-09-25', '2026-09-26'].map(day => priceFor(prices, 'a', day))).toEqual([3, 4, 5])
  expect([currentRow(prices, 'b', '2026-08-31'), priceFor(undefined, 'a', '2026-09-25')]).toEqual([undefined, null])
  expect(priceFor([...prices, price('a', '2026-09-27', null)], 'a', '2026-09-28')).toBe(null)
  expect([null, 0, 4].map(priceText)).toEqual(['', '0.00', '4.00'])
})

test('products are found by number, short form, description and category, and by the lists they have any price on', () => {
  const product = (part_no: string, rest = {}) => ({ id: part_no, part_no, is_kit: false, ...rest }) as Product
  const products = [
    product('K7-5', { part_short: 'K7', description: 'Cleaner' }),
    product('12', { description: 'Grease', category: 'Engine' }),
    product('510', { is_kit: true, bill_no: '00510', description: 'Winter kit' }),
  ]
  const prices = new Map([['12', [price('a', '2999-01-01', 1)]]])
  const found = (search: string, kind = 'all', list = '') =>
    filtered(products, prices, { kind, list, search }).map(({ id }) => id)
  expect([' k7 cl', '12 grease eng', '00510', 'e'].map(search => found(search))).toEqual([
    ['K7-5'],
    ['12'],
    [],
    ['K7-5', '12', '510'],
  ])
  expect([found('', 'kits'), found('', 'plain'), found('', 'all', 'a'), found('winter', 'all', 'a')]).toEqual([
    ['510'],
    ['K7-5', '12'],
    ['12'],
    [],
  ])
})
