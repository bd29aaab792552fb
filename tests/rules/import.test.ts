import { describe, expect, test } from 'vitest'
import { eqNum, forecast, type PricePlan } from '../../public/import/forecast.ts'
import { columnsOf } from '../../public/import/workbook/headings.ts'
import { readTabs, type ReadOptions } from '../../public/import/workbook/read.ts'
import { columnsToWrite, componentRows, membershipRows, productRows } from '../../public/import/apply/rows.ts'
import { spreadMerged, tabsOf } from '../../public/import/workbook/tabs.ts'
import { ambiguousShorts } from '../../public/import/preview/warnings.ts'
import type { Cell } from '../../public/session/index.ts'
import { parseContains } from '../../public/session/parts/kits.ts'

type Tabs = Record<string, Cell[][]>

const tabs = (sheets: Tabs, { off = [] as string[], onFile = [] as string[] } = {}) =>
  tabsOf(
    Object.entries(sheets).map(([name, rows]) => ({ name, rows })),
    new Set(off),
    onFile,
    2026,
  )

const read = (sheets: Tabs, reading: Partial<ReadOptions> = {}) =>
  readTabs(tabs(sheets), { withPricing: true, priceFrom: '2026-09-25', catalogue: [], ...reading })

const spelled = (part_no: string, part_short: string | null = null) => ({ id: part_no, part_no, part_short })

describe('a tab', () => {
  const rows = [
    ['Item', 'Price'],
    ['115', 9.5],
  ]

  test('is what its name and its headings say', () => {
    const kinds = tabs(
      {
        West: rows,
        'West 2025': rows,
        'West 2026': rows,
        West2025: rows,
        'West 2025 spring': rows,
        'OEM Master': [['Anything']],
        'oem master': rows,
        Group: [['Product SKU']],
        Typed: [['Part Number', 'Description']],
        'All sheets': [['Part number', 'Part #']],
        Notes: [['Parts']],
        Empty: [],
        'Off 2025': rows,
      },
      { off: ['Off 2025'] },
    ).map(({ name, kind }) => `${name}: ${kind}`)
    expect(kinds).toEqual([
      'West: list',
      'West 2025: history',
      'West 2026: list',
      'West2025: list',
      'West 2025 spring: list',
      'OEM Master: oem',
      'oem master: list',
      'Group: matrix',
      'Typed: list',
      'All sheets: overview',
      'Notes: skipped',
      'Off 2025: off',
    ])
  })

  test('feeds the list on file whose name differs only in capitals and blanks', () => {
    const [west, exact, other] = tabs(
      { 'WEST  product list ': rows, Fleet: rows, 'West-Product List': rows },
      { onFile: ['West Product List', 'fleet', 'Fleet'] },
    )
    expect(west).toMatchObject({
      raw: 'WEST  product list ',
      name: 'West Product List',
      typed: 'WEST  product list',
      onFile: true,
    })
    expect(exact).toMatchObject({ name: 'Fleet', typed: null, onFile: true })
    expect(other).toMatchObject({ name: 'West-Product List', typed: null, onFile: false })
  })

  test('feeds the list on file whose name no tab can have, unless two are cut to the same', () => {
    const long = 'Independent garages and body shops'
    const names = (onFile: string[]) =>
      tabs({ 'Cars Trucks': rows, [long.slice(0, 31)]: rows }, { onFile }).map(({ name }) => name)
    expect(names(['Cars/Trucks', long])).toEqual(['Cars/Trucks', long])
    expect(names(['Cars Trucks', 'Cars/Trucks', long, `${long} East`])).toEqual(['Cars Trucks', long.slice(0, 31)])
  })

  test('has its headings among its first six rows', () => {
    const title = [['Prices of Marsh'], [], [null, 'as of May']]
    expect([...read({ A: [...title, ...rows] }).products.keys()]).toEqual(['115'])
    expect(tabs({ A: [...title, ...title, ...rows] })[0]!.kind).toBe('skipped')
  })
})

test.each<[string, string[], Record<string, number>, number?]>([
  [
    'the exported sheet',
    [
      'Proper Part Number',
      'Part #',
      '',
      'Contains',
      'Category',
      'Case Qty',
      'Advisor',
      'Tech',
      'Current',
      'Effective',
      'Source',
    ],
    { part_no: 0, part_short: 1, description: 2, contains: 3, category: 4, case_qty: 5, advi: 6, tech: 7, price: 8 },
  ],
  [
    '"desc" holds the contents',
    ['item', 'part #', 'desc', 'price'],
    { part_no: 0, part_short: 1, contains: 2, price: 3 },
  ],
  ['whichever description stands further left', ['', 'SKU', '', 'Description'], { part_no: 1, description: 2 }],
  ['a second part number stands in for the first', ['Product SKU', 'Item', 'SKU', 'Dealer retail'], { part_no: 0 }, 1],
  [
    'costs of a year',
    ['sku', '2026 Part Cost on Invoice', 'Jan 2026 part cost', 'Part Cost Less Incentive', 'Part Cost'],
    { part_no: 0, price_inv: 1, price_plain: 2, price_net: 3 },
  ],
  ['a plain part number only where no other heading names it', ['Part Number', 'SKU'], { part_no: 1 }],
  ['cases', ['item', 'cases', 'qty / Case', 'case count'], { part_no: 0, case_qty: 2 }],
])('columns: %s', (_, headings, at, alternate) => {
  const columns = columnsOf(headings, '2026-09-25')
  expect(Object.fromEntries(columns.at)).toEqual(at)
  expect(columns.alternate).toBe(alternate)
})

test.each<[string, string, string?, string?]>([
  ['(2) 115 203', '2×115 2×203'],
  ['115 (3) 203', '1×115 3×203'],
  ['( 4 )115, (3)k7-55- and 115', '4×115 3×K7-55 4×115'],
  ['.', ''],
  ['32OZ of 5W30, 15 mins, ABCD123', ''],
  ['(1) K7 (0.5) B5, (4) 12', '1×K7 0.5×B5 4×12'],
  ['(2) 12 oz 115', '2×115'],
  ['(12) K7', ''],
  ['(1) 115 (2) K7', '1×115 2×K7', '115 + K7 kit'],
  ['115 203', '1×203', 'Cleaner 115'],
  ['115 203', '1×115 1×203', 'Cleaner 115', '00115'],
])('Contains "%s" is %s', (raw, parts, description = 'Kit', number = 'KT-1') => {
  const found = parseContains(raw, description, number)
  expect(found.map(({ part, qty }) => `${qty}×${part}`).join(' ')).toBe(parts)
  expect(found.map(({ pos }) => pos)).toEqual(found.map((_row, i) => i))
})

describe('a workbook', () => {
  test('describes a part by its first row and puts it on every list that has it', () => {
    const { products, lists, notes } = read({
      A: [
        ['Item', 'Description', 'Contains', 'Case', 'Price'],
        ['115', 'Cleaner', 'CLEANER', 11.6, ' '],
        ['115', 'Again', null, 1, 1],
        ['0', 'None'],
        ['K1', 'Kit', 'two bottles', 0.4, '$4'],
      ],
      B: [
        ['Item', 'Description', 'Price'],
        [115, 'Other', '4.25'],
      ],
    })
    expect(products.get('115')).toMatchObject({
      description: 'Cleaner',
      contains_raw: null,
      is_kit: false,
      case_qty: 12,
    })
    expect(products.get('K1')).toMatchObject({ contains_raw: 'two bottles', is_kit: false, case_qty: null })
    expect([...lists].map(([name, members]) => [name, [...members].map(([part, { price }]) => [part, price])])).toEqual(
      [
        [
          'A',
          [
            ['115', null],
            ['K1', undefined],
          ],
        ],
        ['B', [['115', 4.25]]],
      ],
    )
    expect(notes).toMatchObject({ dupes: 1, notKits: 1, unread: ['A row 5: $4'] })
  })

  test('has its columns under their headings, however many cells these are merged over', () => {
    const rows = [
      ['Item', null, 'Description', 'Contains'],
      ['115', null, 'Cleaner 203', 'CLEANER 203'],
    ]
    const merged = { s: { r: 0, c: 0 }, e: { r: 0, c: 1 } }
    expect(read({ A: spreadMerged(rows, [merged]), B: spreadMerged([], [merged]) }).products.get('115')).toMatchObject({
      description: 'Cleaner 203',
      is_kit: false,
    })
    // The column of descriptions may have no heading of its own, only that of the part numbers beside it.
    const both = [
      ['Item', null, 'Contains'],
      ['115', 'Cleaner 203', 'CLEANER 203'],
    ]
    expect(read({ A: spreadMerged(both, [merged]) }).products.get('115')).toMatchObject({
      description: 'Cleaner 203',
      is_kit: false,
    })
  })

  test('has each part once, whatever its capitals and blanks, as the catalogue spells it', () => {
    const item = (...parts: string[]): Cell[][] => [['Item'], ...parts.map(part => [part])]
    const { products, oem } = read(
      { A: item('k7-55', 'New 1a'), B: item('K7 -55', 'NEW 1A', 'b-2', 'B-2'), 'OEM Master': item('k7-55') },
      { catalogue: ['K7-55', 'b-2', 'B-2'].map(part => spelled(part)) },
    )
    expect([...products.keys(), ...oem.keys()]).toEqual(['K7-55', 'New 1a', 'b-2', 'B-2', 'K7-55'])
  })

  test('has no prices unless they are asked for', () => {
    const parsed = read(
      {
        A: [
          ['Item', 'Advisor', 'Price', '2026 cost'],
          ['115', 2, 9, 8],
        ],
      },
      { withPricing: false },
    )
    expect(parsed).toMatchObject({ priceFrom: '1900-01-01', seenCols: new Set(['part_no', 'advi']) })
    expect(parsed.lists.get('A')!.get('115')).toEqual({ advi: 2 })
  })

  test.each<[Cell[], Cell[], number | null | undefined, string]>([
    [
      ['SKU', 'Part Cost on Invoice', 'Advisor', 'Tech'],
      ['115', 10, 2, 1.5],
      6.5,
      'Part Cost on Invoice, less the tech and advisor incentives',
    ],
    [
      ['SKU', 'Part Cost on Invoice', 'Advisor', 'Tech'],
      ['115', 13.575, 2, 1.5],
      10.08,
      'Part Cost on Invoice, less the tech and advisor incentives',
    ],
    [
      ['SKU', 'Part Cost on Invoice', 'Advisor', 'Tech'],
      ['115', null, 2, 1.5],
      null,
      'Part Cost on Invoice, less the tech and advisor incentives',
    ],
    [['SKU', 'Part Cost on Invoice', 'Part Cost Less Incentive'], ['115', 10, 7], 7, 'Part Cost Less Incentive'],
    [['SKU', 'Part Cost Less Incentive', 'Cost'], ['115', 7, 8], 8, 'Cost'],
    [['SKU', 'Jan 2026 Part Cost', 'Part Price'], ['115', 7, 99], 7, 'Jan 2026 Part Cost'],
    [['SKU', 'Part Price'], ['115', 99], undefined, 'no cost column found'],
    [['SKU', '2026 Price', 'Part Price'], ['115', 99, 99], undefined, 'no cost column found'],
    [['SKU', '2025 Cost', '2026 Cost', '2027 Cost'], ['115', 5, 6, 7], 6, '2026 Cost'],
    [['SKU', '2027 Price', '2026 Cost'], ['115', 99, 6], 6, '2026 Cost'],
    [['SKU', 'Jan 2027 Part Cost', 'Jan 2026 Part Cost'], ['115', 7, 6], 6, 'Jan 2026 Part Cost'],
    [['SKU', 'Oct 2026 Cost', 'Jan 2026 Cost', 'Jul 2026 Cost'], ['115', 8, 6, 7], 7, 'Jul 2026 Cost'],
  ])('prices a matrix by %j', (headings, row, price, rule) => {
    const { lists, notes } = read({ G: [headings, row] })
    expect([lists.get('G')!.get('115')!.price, notes.priceRule.get('G')]).toEqual([price, rule])
  })

  test('that has prices of two years is read by the day from which they count', () => {
    // A price goes on until a later one follows it, in the same row or in another table.
    const both = [
      ['SKU', '2026 Cost', '2027 Cost'],
      ['115', 6, 7],
      ['203', 8, null],
      ['SKU', '2026 Cost'],
      ['310', 9],
      ['411', null],
    ]
    const prices = ['2026-12-20', '2027-01-04'].map(priceFrom => {
      const { lists, notes } = read({ G: both }, { priceFrom })
      return [[...lists.get('G')!.values()].map(({ price }) => price), notes.older]
    })
    expect(prices).toEqual([
      [[6, 8, 9, null], []],
      [
        [7, 8, 9, null],
        ['203 (G)', '310 (G)'],
      ],
    ])
  })

  test('reads a matrix’s spellings as the catalogue’s own when one product answers', () => {
    const catalogue = [spelled('12-5'), spelled('K7-5', 'K7'), spelled('ab1'), spelled('M1', 'S1'), spelled('M2', 'S1')]
    const rows = ['12*5', 'k7', 'AB1', 'S1', 'N*1', 'Services', null].map(part => [part, part === null ? '12-5' : null])
    const { lists, notes } = read({ G: [['SKU', 'SKU'], ...rows] }, { catalogue })
    expect([...lists.get('G')!.keys()]).toEqual(['12-5', 'K7-5', 'ab1', 'S1', 'N-1'])
    expect([...notes.folded]).toEqual([
      ['12*5', '12-5'],
      ['k7', 'K7-5'],
      ['AB1', 'ab1'],
      ['N*1', 'N-1'],
    ])
    expect([...notes.newParts]).toEqual(['S1', 'N-1'])
    expect(notes.dupes).toBe(1)

    // On a plain list, a short number may mean the part on file, unless something speaks for two parts. Somebody says whether it does.
    const shorts = [spelled('0050'), spelled('60'), ...['50', '60', '70'].map(short => spelled(`${short}-5`, short))]
    const list = read(
      {
        A: [['Item'], ...['12*5', 'k7', 'S1', '50', '60', '70', '70-5'].map(part => [part])],
        'OEM Master': [['Item'], ['K7'], ['70']],
      },
      { catalogue: [...catalogue, ...shorts], meant: new Map([['k7', 'K7-5']]) },
    )
    expect([...list.lists.get('A')!.keys()]).toEqual(['12*5', 'K7-5', 'S1', '50', '60', '70', '70-5'])
    expect([[...list.notes.newParts], [...list.notes.twins.keys()]]).toEqual([
      ['S1', '70'],
      ['k7', '50'],
    ])
    expect([...list.oem.keys()]).toEqual(['K7-5', '70'])
    // The list may have the whole number, and "OEM Master" the short one. But where one tab has both, they are two parts.
    const oemOf = (list: string, ...oem: string[]) => [
      ...read(
        { A: [['Item'], [list]], 'OEM Master': [['Part #'], ...oem.map(part => [part])] },
        { catalogue, meant: new Map([['K7', 'K7-5']]) },
      ).oem.keys(),
    ]
    expect([oemOf('K7-5', 'K7'), oemOf('K7-5', 'K7', 'K7-5')]).toEqual([['K7-5'], ['K7', 'K7-5']])
  })

  test('reads each table of a tab by its own headings, and no note as a part', () => {
    const { lists, products, notes } = read({
      West: [
        ['Item', 'Price', 'Advisor', 'Tech'],
        ['A1', 6, 2, 3],
        ['Prices valid until 12/31'],
        ['Item', 'Price', 'Advisor', 'Tech'],
        ['BG 44K'],
        ['Item', 'Case Qty', 'Tech', 'Advisor', 'Price'],
        ['B1', 24, 3, 2, 7.5],
        ['Minimum order 500'],
        ['Item', null, 'Price'],
        ['C1', 'Cleaner', 9],
        ['Item', 'FUEL SYSTEM'],
        ['D1', 'Injector cleaner', 8],
      ],
    })
    expect([...lists.get('West')!]).toEqual([
      ['A1', { price: 6, advi: 2, tech: 3 }],
      ['BG 44K', { price: null, advi: null, tech: null }],
      ['B1', { price: 7.5, advi: 2, tech: 3 }],
      ['C1', { price: 9, advi: undefined, tech: null }],
      ['D1', { price: 8, advi: undefined, tech: null }],
    ])
    expect(['B1', 'C1', 'D1'].map(part => products.get(part)!.description)).toEqual([
      undefined,
      'Cleaner',
      'Injector cleaner',
    ])
    expect(products.get('B1')!.case_qty).toBe(24)
    // The last column is blank in the second table. That it had prices of another year before doesn't make it the description.
    const { seenCols } = read({
      West: [['Item', 'Contains', 'Cost', '2025 Cost'], ['A1'], ['Item', 'Contains', 'Cost'], ['B1']],
    })
    expect([...seenCols]).toEqual(['part_no', 'contains', 'price'])
    expect(notes.unread).toEqual(['West row 3: Prices valid until 12/31', 'West row 8: Minimum order 500'])
  })

  test('leaves out what a further table heads in words that nobody knows, and names it', () => {
    const first = ['Item', 'Description', 'Price', 'Case Qty']
    const below = (headings: string[], row: Cell[]) => {
      const { lists, notes } = read({ West: [first, ['A1', 'a', 6, 12], headings, row] })
      return [lists.get('West')!.get('B1')!.price, ...notes.renamed]
    }
    for (const heading of ['Unit Price', 'Retail', 'UPC'])
      expect(below(first.with(2, heading), ['B1', 'b', 99, 24])).toEqual([
        undefined,
        `West has “${heading}” and no “Price”`,
      ])
    for (const price of ['Price', '2027 Cost'])
      expect(below(['Item', 'Description', 'Retail', price], ['B1', 'b', 99, 8])).toEqual([
        8,
        'West has “Retail” and no “Case Qty”',
      ])
    for (const part of ['Item', 'Product', 'Part #'])
      expect(below([part, 'MSRP', 'UPC', 'Weight'], ['B1', 99, '012345678905', 3])).toEqual([
        undefined,
        'West has “MSRP”, “UPC”, “Weight” and no “Description”, “Price”, “Case Qty”',
      ])
    expect(read({ West: [['Item', 'Unit Price']] }).notes.prices.get('West')).toEqual({
      read: null,
      others: ['Unit Price'],
    })
  })

  test('takes corporate prices from the newest column and tags their products', () => {
    const { oem, products } = read({
      'OEM Master': [
        ['Item', 'Incentive', 'Dealer cost from 01/01', 'Incentive $', 'Dealer Cost From 09/01'],
        ['115', 9, 7, 0.5, 8],
        ['203', null, 7],
      ],
      A: [
        ['Item', 'Description'],
        ['115', 'AC  Delco filter'],
        ['203', 'Motorcraft oil'],
        ['204', 'Motorcraft oil'],
      ],
    })
    expect([...oem]).toEqual([
      ['115', { price: 8, incentive: 0.5 }],
      ['203', { price: null, incentive: null }],
    ])
    expect([...products.values()].map(product => product.oem)).toEqual(['ACDelco', 'Motorcraft', null])
  })

  test.each([
    ['Price', 8, 8],
    ['Cost', '8', 8],
    ['Part Cost on Invoice', 8, 6],
    ['Retail', 8, null],
  ])('takes corporate prices from %s, where no dealer cost stands', (heading, given, price) => {
    const { oem, notes } = read({ 'OEM Master': [['Prices'], ['Item', 'Tech', heading], ['115', 2, given]] })
    expect([...oem]).toEqual([['115', { price, incentive: null }]])
    expect(notes.prices.get('OEM Master')?.read).toBe(price === null ? undefined : heading)
  })

  test('warns of short numbers that mean several products', () => {
    const { products } = read({
      A: [
        ['Item', 'Part #'],
        ['115', 'B3'],
        ['203', 'B3'],
        ['310', '115'],
        ['311', '311'],
      ],
    })
    expect(ambiguousShorts(products)).toEqual([
      { short: 'B3', isPart: false, claimants: ['115', '203'] },
      { short: '115', isPart: true, claimants: ['310'] },
    ])
  })
})

describe('numbers that may have lost their zeros', () => {
  const catalogue = ['0050', 'B5', '0B5', '60'].map(part => spelled(part))
  const rows = [['Item', 'Price'], ...['50', '00B5', '60', '70'].map((part, i) => [part, i + 1])]
  const parts = (meant = new Map<string, string>()) => {
    const { lists, notes } = read({ A: rows }, { catalogue, meant })
    const asked = [...notes.twins].map(([written, twins]) =>
      [written, ...twins.map(({ part_no }) => part_no)].join(' '),
    )
    return [asked, [...lists.get('A')!.keys()]]
  }

  test('are asked about where they are new, and become what somebody says', () => {
    const asked = ['50 0050', '00B5 B5 0B5']
    expect(parts()).toEqual([asked, ['50', '00B5', '60', '70']])
    expect(
      parts(
        new Map([
          ['50', '0050'],
          ['00B5', '00B5'],
        ]),
      ),
    ).toEqual([asked, ['0050', '00B5', '60', '70']])
  })

  test('are asked about on a matrix and among corporate prices, too', () => {
    const { lists, oem, notes } = read(
      {
        G: [
          ['SKU', 'Cost'],
          ['50', 1],
        ],
        'OEM Master': [
          ['Item', 'Dealer cost from 01/01'],
          ['50', 2],
        ],
      },
      { catalogue, meant: new Map([['50', '0050']]) },
    )
    expect([[...lists.get('G')!.keys()], [...oem.keys()], notes.newParts.size]).toEqual([['0050'], ['0050'], 0])
  })
})

test('figures that can’t be are named by their row, and lists that stand side by side are both read', () => {
  const { lists, notes } = read({
    A: [
      ['Item', 'Price', null, 'Item', 'Price'],
      ['115', 9.5, null, '310', -1, null, 'checked by Ada', 4],
      ['203', 5555444433332222, null, '311', 7],
      ['closed', null, null, '312', 8],
    ],
    G: [
      ['SKU', 'Part Cost on Invoice', 'Tech'],
      ['115', 1, 2],
    ],
  })
  expect([...lists.get('A')!].map(([part, { price }]) => [part, price])).toEqual([
    ['115', 9.5],
    ['203', undefined],
    ['310', undefined],
    ['311', 7],
    ['312', 8],
  ])
  expect(notes.unread).toEqual(['A row 3: 5555444433332222', 'A row 4: closed', 'A row 2: -1', 'G row 2: -1'])
})

test('a table below in another order leaves the list beside it as its own headings say', () => {
  const { lists } = read({
    A: [
      ['Item', 'Case', 'Price', 'Item', 'Case', 'Price'],
      ['115', 12, 9.5, '310', 24, 7],
      ['Item', 'Price', 'Case', 'Item', 'Price', 'Case'],
      ['203', 8.5, 6, '311', 5.5, 4],
    ],
  })
  const prices = [...lists.get('A')!].map(([part, { price }]) => `${part} ${price}`)
  expect(prices).toEqual(['115 9.5', '203 8.5', '310 7', '311 5.5'])
})

describe('what is written', () => {
  const sheet = {
    A: [
      ['Item', 'Part #', 'Description', 'Contains', 'Case', 'Price'],
      ['115', '115', null, null, 12, 9.5],
      ['K1', null, 'Kit', '115 B3', null, 20],
    ],
  }

  test('keeps what the catalogue knows better', () => {
    const parsed = read(sheet)
    const { rows, kept } = productRows(
      parsed,
      columnsToWrite(parsed),
      [
        { part_no: '115', part_short: 'B3', description: 'Cleaner', category: 'Fuel', case_qty: 24 },
        { part_no: 'K1', part_short: 'k1', description: 'Old', case_qty: 6 },
      ],
      'marsh',
    )
    expect(rows).toEqual([
      {
        distributor_id: 'marsh',
        part_no: '115',
        part_short: 'B3',
        description: 'Cleaner',
        case_qty: 24,
      },
      {
        distributor_id: 'marsh',
        part_no: 'K1',
        part_short: null,
        description: 'Kit',
        case_qty: 6,
      },
    ])
    expect(kept).toEqual({
      values: 2,
      cases: [{ part: '115', kept: 24, sheet: 12 }],
      shorts: [{ part: '115', kept: 'B3' }],
    })
  })

  test('judges kits only where contents can be told from a description', () => {
    const parsed = read({
      A: [
        ['Item', 'Desc'],
        ['K1', '115'],
      ],
    })
    expect(columnsToWrite(parsed)).toEqual({ SHEET_HAS: [], KEEP_COLS: [], judgesKits: false })
    const kit = read(sheet)
    expect(
      componentRows(kit, new Map([['K1', 'k']]), part => (part === '115' ? 'a' : null), 'marsh').rows.map(
        ({ component_part_no, position, resolved_id }) => [component_part_no, position, resolved_id],
      ),
    ).toEqual([['115', 0, 'a']])
  })

  const inForce = {
    price_list_id: 'a',
    product_id: '115',
    price: 9.5,
    price_source: 'manual',
    advisor_spiff: 2,
    tech_spiff: 1,
    incentive: 0.5,
    effective_from: '2026-05-01',
  }
  const ids = new Map([
    ['115', '115'],
    ['K1', 'K1'],
  ])

  test('holds only what moved, with the spiffs and the incentive that the sheet has no word of', () => {
    const written = (rows: Cell[][], oem: Tabs = {}) =>
      membershipRows(read({ A: [['Item', 'Price'], ...rows], ...oem }), new Map([['A', 'a']]), ids, [inForce], 'marsh')
    expect(
      written([
        ['115', 9.5],
        ['K1', 20],
      ]),
    ).toEqual({
      plan: { changed: 0, brandNew: 1, unchanged: 1 },
      rows: [
        {
          price_list_id: 'a',
          product_id: 'K1',
          distributor_id: 'marsh',
          effective_from: '2026-09-25',
          price: 20,
          price_source: 'master',
          advisor_spiff: null,
          tech_spiff: null,
          incentive: null,
        },
      ],
    })
    expect(written([['115', 9.51]]).rows).toMatchObject([
      { price: 9.51, advisor_spiff: 2, tech_spiff: 1, incentive: 0.5 },
    ])
    expect(written([['115', 9.5]], { 'OEM Master': [['Item'], ['115']] }).plan).toEqual({
      changed: 1,
      brandNew: 0,
      unchanged: 0,
    })
    expect(
      forecast(
        read({
          A: [
            ['Item', 'Price'],
            ['115', 9.5],
            ['K1', 20],
          ],
        }),
        [{ id: 'a', name: 'A' }],
        [spelled('115')],
        [inForce],
        '2026-09-25',
      ),
    ).toEqual({ changed: 0, brandNew: 1, unchanged: 1, ended: [], unpaid: [], early: [], followed: [] })
  })

  test('names the parts on which nobody earns any more what they do', () => {
    const unpaid = (withPricing: boolean, ...rows: Cell[][]) =>
      forecast(
        read({ A: [['Item', 'Advisor', 'Tech'], ...rows] }, { withPricing }),
        [{ id: 'a', name: 'A' }],
        [spelled('115')],
        [{ ...inForce, advisor_spiff: 2, tech_spiff: 0 }],
        '2026-09-25',
      ).unpaid
    expect([unpaid(true, ['115', null, 1]), unpaid(false, ['115']), unpaid(false, ['115', 0, null])]).toEqual([
      ['115 (A)'],
      ['115 (A)'],
      [],
    ])
  })

  test('ends a price where nothing stands, unless the corporate one counts', () => {
    const ended = (oem: Cell[][] = []) =>
      forecast(
        read({
          A: [
            ['Item', 'Price'],
            ['115', null],
          ],
          'OEM Master': [['Item', 'Dealer cost from 01/01', 'Incentive'], ...oem],
        }),
        [{ id: 'a', name: 'A' }],
        [spelled('115')],
        [inForce],
        '2026-09-25',
      ).ended
    expect([ended(), ended([['115', 8]]), ended([['115', null, 1]]), ended([['115', '?']])]).toEqual([
      ['115 (A)'],
      [],
      ['115 (A)'],
      [],
    ])
  })

  // Today is September 25, and the workbook says 9.50 from October 5.
  const change = { day: '2026-09-28', isFirst: false }
  test.each<[string, Record<string, number | null>, PricePlan['early'], followedOn?: string]>([
    ['nothing on file', {}, []],
    ['in force already', { '2026-05-01': 9.5 }, []],
    ['in force since today', { '2026-05-01': 8, '2026-09-25': 9.5 }, []],
    ['coming earlier', { '2026-05-01': 8, '2026-09-28': 9.5 }, [change]],
    ['coming earlier for a new part', { '2026-09-28': 9.5 }, [{ ...change, isFirst: true }]],
    ['coming earlier after a blank', { '2026-05-01': null, '2026-09-28': 9.5 }, [{ ...change, isFirst: true }]],
    ['coming earlier for three days', { '2026-05-01': 8, '2026-09-28': 9.5, '2026-10-01': 8 }, [change]],
    ['coming on the same day', { '2026-05-01': 8, '2026-10-05': 9.5 }, []],
    ['another price coming', { '2026-05-01': 8, '2026-09-28': 9 }, []],
    ['the price in force, once more', { '2026-05-01': 9.5, '2026-09-28': 9.5 }, []],
    ['the same price later, then another', { '2026-10-07': 9.5, '2026-10-09': 9, '2026-10-11': 8 }, [], '2026-10-09'],
  ])('tells which prices take effect earlier than the import says, or are followed: %s', (_, onFile, early, day) => {
    const rows = ['Item Price', '115 9.5'].map(row => row.split(' '))
    const prices = Object.entries(onFile).map(([effective_from, price]) => ({ ...inForce, effective_from, price }))
    const parsed = read({ A: rows }, { priceFrom: '2026-10-05' })
    const followed = day ? [{ day, part: '115 (A)' }] : []
    expect(forecast(parsed, [{ id: 'a', name: 'A' }], [spelled('115')], prices, '2026-09-25')).toMatchObject({
      early,
      followed,
    })
  })

  test('without pricing leaves prices alone, and puts spiffs where they are in force', () => {
    const written = (tech: number, prices: (typeof inForce)[]) =>
      membershipRows(
        read(
          {
            A: [
              ['Item', 'Tech', 'Price'],
              ['115', tech, 3],
            ],
          },
          { withPricing: false },
        ),
        new Map([['A', 'a']]),
        ids,
        prices,
        'marsh',
      ).rows
    const row = { price_list_id: 'a', product_id: '115', distributor_id: 'marsh' }
    expect(written(1, [])).toEqual([{ ...row, effective_from: '1900-01-01', tech_spiff: 1 }])
    expect(written(1, [inForce])).toEqual([])
    expect(written(3, [inForce])).toEqual([{ ...row, effective_from: '2026-05-01', tech_spiff: 3 }])
  })

  test.each([
    [null, '', true],
    [null, 0, false],
    ['4.250', 4.25, true],
    [4.254, 4.25, true],
    [4.25, 4.26, false],
  ])('%j and %j are the same money: %j', (a, b, same) => {
    expect(eqNum(a, b)).toBe(same)
  })
})
