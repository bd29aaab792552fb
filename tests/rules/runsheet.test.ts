import { describe, expect, test } from 'vitest'
import { normPart, openWorkbook, withCellTexts, rnVisitDateCheck } from '../../public/session/index.ts'
import { storeAddress, splitAddress } from '../../public/workbook-reader/runsheet/addresses.ts'
import { cardName, isJunk, parseCard } from '../../public/workbook-reader/runsheet/card.ts'
import type { WorkBook } from '../../public/workbook-reader/runsheet/cells.ts'
import { parseSpiff, splitEmployeeId } from '../../public/workbook-reader/runsheet/people.ts'
import { applyPricing, markupFromPricing, parsePricing } from '../../public/workbook-reader/runsheet/pricing.ts'
import { parseShelf } from '../../public/workbook-reader/runsheet/shelf.ts'
import { storeBooks } from '../../public/workbook-reader/runsheet/stores.ts'
import { parseVisits } from '../../public/workbook-reader/runsheet/visits.ts'
import { runsheetBook, runsheetTabs, serialOf, type BookData } from '../pages/runsheet-book.ts'
import { withColumn, workbook, type Cells } from '../pages/workbook.ts'

const opened = (bytes: Buffer): Promise<WorkBook> => openWorkbook(new Blob([new Uint8Array(bytes)]), withCellTexts)
const tabs = (given: Record<string, Cells>) => opened(workbook(given))
const whole = (given?: Partial<BookData>) => opened(runsheetBook(given))

const cardOf = async (given: Record<string, Cells>) => {
  const reading = parseCard(await tabs(given))
  return reading.ok ? reading.card : reading.sheets
}
const check = (date: string | null, week: string | null) => rnVisitDateCheck(date, week, '2026-10-09')

describe('the store', () => {
  test('is read off the two settings tabs, wherever a template puts its rows', async () => {
    expect(parseCard(await whole())).toMatchObject({
      su: true,
      info: true,
      card: {
        account_no: '00412',
        address: '12 Main Street',
        city: 'Albuquerque',
        state: 'NM',
        postal_code: '87102',
        phone: '505 555 0142',
        terms: 'Net 30',
        price_list: 'NM QPA',
        service_manager: 'Nora Vale',
        parts_manager_email: 'pete@mainstreet.example',
        accounting_contact: '',
        advisor_count: null,
        labor_rate: 150,
        markup: 0.67,
      },
    })
    expect(await cardOf({ Index: [['Zip', 1]] })).toEqual(['Index'])
  })

  test('takes the second source where the first is blank, and a 0 for a blank among people alone', async () => {
    const card = await cardOf({
      ' set up sheet ': [
        [],
        ['Address', '1 Elm', null, null, 'Provo', null, null, '555 0100'],
        ['Zip', '84601', null, 'Sue', null, null, null, 'sue@x.example'],
        ['Route', 12, null, 'Pam'],
        [null, null, null, 'Ada'],
        [null, null, null, 7, null, null, null, '5 techs'],
        [],
        [],
        ['Labor  Rate', null, '$1,150.50', 'Parts Markup', null, null, '67%'],
        [null, null, null, null, null, null, null, 'Acme DMS'],
      ],
      'Info Sheet': [
        ['Account #', 'Start with GM-'],
        ['Manager', 0],
        ['MANAGER', 'Pat'],
        ['Manager', '0'],
        ['# Advisors', 0],
        ...Array<Cells[0]>(12).fill([]),
        [null, 'Group A'],
      ],
    })
    expect(card).toMatchObject({
      account_no: '',
      address: '1 Elm',
      city: 'Provo',
      phone: '555 0100',
      state: '',
      service_manager: 'Sue',
      service_manager_email: 'sue@x.example',
      parts_manager: 'Pat',
      accounting_contact: 'Ada',
      advisor_count: null,
      technician_count: 5,
      labor_rate: 1150.5,
      markup: 0.67,
      price_list: 'Group A',
    })
  })

  test.each([
    [[['Labor rate', null, 150, 0]], 0],
    [[['Labor rate', null, null, 67.5]], 0.675],
    [[['Labor rate', null, 150, 10]], 10],
    // Somebody has inserted a column.
    [[['Labor rate', null, null, 150, 0.67]], 0.67],
    [
      [
        ['Mark-up', 'Fixed', 0.5],
        ['Markup', null, 0.4],
      ],
      0.4,
    ],
    [[['Labor rate', 'none']], null],
  ])('%j says a markup of %s', async (rows, markup) => {
    expect(await cardOf({ 'Set Up Sheet': rows as Cells })).toMatchObject({ markup })
  })

  test.each([
    ['', 'Main Street Motors 2026.xlsm', 'Main Street Motors'],
    ['Fill in the Info Sheet', 'Alder Ford 2026.XLSX', 'Alder Ford'],
    ['Alder Ford', 'x.xlsx', 'Alder Ford'],
  ])('called "%s" in %s is %s', (name, file, called) => expect(cardName({ name }, file)).toBe(called))

  test('is no store at all in sums, reports and templates', () => {
    const files =
      'Territory summary.xlsx,12 month.xlsx,ZZ old.xlsx,V&O Revenue 3.xlsm,Masters Auto.xlsx,Izzy Ford 2026.xlsx'
    expect(files.split(',').map(isJunk)).toEqual([true, true, true, true, false, false])
  })
})

describe('the shelf', () => {
  const heads = [null, 'Part Numbers', 'Inventory Level', 'Gallons', 'Retail', null, null, 'Service']
  const shelfOf = async (rows: Cells) => parseShelf(await tabs({ 'Set Up Sheet': rows }), normPart)

  test('keeps each part once, with whole stock levels and one line of words', async () => {
    const read = await shelfOf([
      ...Array<Cells[0]>(9).fill([]),
      heads,
      [null, '0050', 0.5, 55, '$1,020.50', null, null, 'Fuel\nwhole system'],
      [null, 0, 4],
      [null, 60, null],
      [null, 50, 9],
      [null, '060', 0, null, null, null, null, 'Brakes'],
      [null, 'X-1', 'some', 0],
    ])
    expect(read).toMatchObject({
      repeats: ['50', '060'],
      trimmed: ['Fuel'],
      items: [
        { part_no: '0050', par: 1, size_gallons: 55, retail_price: 1020.5, service_label: 'Fuel', sort: 0 },
        { part_no: '60', par: 0, size_gallons: null, service_label: 'Brakes', sort: 1 },
        { part_no: 'X-1', par: null, size_gallons: null, sort: 2 },
      ],
    })
  })

  test('begins on row 12 where no heading says otherwise, and reads no column that has none', async () => {
    const rows: Cells = [...Array<Cells[0]>(10).fill([]), [null, '40'], [null, '50', 2, 55, 9]]
    expect(await shelfOf(rows)).toMatchObject({ items: [{ part_no: '50', size_gallons: null, retail_price: null }] })
    expect(await shelfOf(rows.slice(0, 11))).toEqual({ ok: false, why: 'Set Up Sheet lists no parts' })
  })

  describe('and the store', () => {
    const { 'Set Up Sheet': setUp, ...others } = runsheetTabs()
    const read = async (rows: Cells) => {
      const book = await tabs({ ...others, 'Set Up Sheet': rows })
      return [parseCard(book), parseShelf(book, normPart)]
    }
    const figures = (rows: Cells, column: number) =>
      rows.map((row, i) => (i < 11 || row.length < 4 ? row : row.with(column - 1, 24)))
    const headed = (rows: Cells, ...headings: string[]) =>
      rows.with(10, [null, ...headings, null, null, null, 'Service'])
    const inserted = withColumn(setUp!, 3)
    const cases = figures(inserted, 3).with(10, inserted[10]!.with(2, 'Case Qty'))

    test.each<[what: string, rows: Cells]>([
      ['a column was inserted before everything', withColumn(setUp!, 1)],
      ['a column was inserted before the parts', withColumn(setUp!, 2)],
      ['a column was inserted before their levels', inserted],
      ['what was inserted has a heading', cases],
      ['a column was inserted before the services', withColumn(setUp!, 5)],
      ['three were inserted', withColumn(withColumn(cases, 6), 2)],
      ['another column speaks of levels', headed(figures(setUp!, 4), 'Part Numbers', 'Stock', 'Reorder Level')],
      ['another column speaks of part numbers', headed(figures(setUp!, 4), 'Part #', 'Level', 'OEM Part Number')],
    ])('stand on it as before where %s', async (_, rows) => {
      expect(await read(rows)).toEqual(await read(setUp!))
    })
  })

  test('takes its prices from the row of each part, and its markup only where it is another', async () => {
    const book = await tabs({
      'Set Up Sheet': [...Array<Cells[0]>(10).fill([]), heads, ...['1', '2', '3', '4'].map(part => [null, part, 1])],
      Pricing: [
        ['Pricing'],
        [
          'Part #',
          'Advisor Incentive',
          'Tech Incentive',
          'Additional Parts',
          'Time',
          'Parts Mark Up',
          'Parts Mark Up %',
        ],
        ['001', 0, '$2.50', 0, 0.5, 1, 99],
        ['2', 3, null, 4, 0.8, 0.67],
        ['3', 3, null, null, 0.8, 0.67],
        ['2', 9],
        ['9', 1, null, null, null, 15.2],
        ['Totals'],
        ['Name of Service', null, null, null, 'Time'],
        ['4', 1, null, null, 7],
      ],
    })
    const [shelf, pricing] = [parseShelf(book, normPart), parsePricing(book, normPart)]
    expect(pricing).toMatchObject({ repeats: ['2'], skipped: ['Totals', 'Name of Service'], legendRow: 9 })
    const reading = parseCard(book)
    if (!reading.ok || !shelf.ok) throw new Error('unread')
    markupFromPricing(reading.card, pricing)
    expect([reading.card.markup, reading.card.markupFrom]).toEqual([0.67, 'pricing'])
    expect(applyPricing(shelf, pricing, 0.67, normPart)).toEqual({ matched: 4, noPricingRow: [], noShelfLine: ['9'] })
    expect(shelf.items).toMatchObject([
      { advisor_incentive: 0, tech_incentive: 2.5, additional_parts: null, labor_time: 0.5, markup: 1 },
      { advisor_incentive: 3, additional_parts: 4, in_revenue: true },
      {},
      { in_revenue: false, advisor_incentive: 1, labor_time: null },
    ])
    expect(shelf.items.map(line => 'markup' in line)).toEqual([true, false, false, false])
  })
})

describe('the people', () => {
  test('stand in blocks, among totals, notes and numbers that are nobody’s to keep', async () => {
    const read = parseSpiff(
      await tabs({
        'Our SPIFFS': [
          [],
          ['Address', 'Service Writer', 'SSN'],
          ['42 Oak Rd, Provo, UT 84601', 'Jane Roe 481207', '4417203958'],
          ['12.50', 'Amy Lee', '123-45-6789'],
          [null, 'jane  roe', '4417 203958'],
          [null, 'Ask Bob about the new card'],
          [null, 'Total', 12],
          [],
          [4411, 'Tech'],
          ['4417 2039 51', 'Al'],
          ['4417203952', 'Bo'],
          ['4417203953', 'Amy Lee'],
          [4417203958001230, 'Cy'],
          ['closed', 'Di'],
          [{ t: 'n', v: 441720395, z: '0000000000' }, 'Ed'],
          [null, 'Svc. Mngr.'],
        ],
      }),
      2026,
    )
    expect(read).toMatchObject({
      advisors: 2,
      technicians: 6,
      unread: ['Our SPIFFS row 13: 4.4172E+15', 'Our SPIFFS row 14: closed'],
      ignored: ['Ask Bob about the new card'],
      rescued: [{ kind: 'technician', header: '4411', col: 1 }],
    })
    expect(read.ok && read.people.map(({ name, account_number, sort }) => [name, account_number, sort])).toEqual([
      ['Jane Roe', '4417203958', 0],
      ['Amy Lee', '', 1],
      ['Al', '4417 2039 51', 0],
      ['Bo', '4417203952', 1],
      ['Amy Lee', '4417203953', 2],
      // A spreadsheet keeps only fifteen digits of a number, so this account can't be read.
      ['Cy', '', 3],
      ['Di', '', 4],
      ['Ed', '0441720395', 5],
    ])
    expect(read.ok && read.people[0]).toMatchObject({
      employee_id: '481207',
      address: '42 Oak Rd',
      postal_code: '84601',
    })
  })

  test.each([
    ['Jane Roe, 12-3456', 'Jane Roe', '12-3456'],
    ['Jane Roe 12345', 'Jane Roe 12345', ''],
  ])('%s', (text, name, employee_id) => expect(splitEmployeeId(text)).toEqual({ name, employee_id }))

  test.each([
    ['42 Oak Rd, Suite 5, Springfield, IL 62704', '42 Oak Rd, Suite 5|Springfield|IL|62704'],
    ['42 Oak Rd Springfield IL62704', '42 Oak Rd Springfield||IL|62704'],
    ['42 Oak Rd, Springfield, il 62704-1234 call first', '42 Oak Rd|Springfield|IL|62704'],
    ['42 Oak Rd', '42 Oak Rd|||'],
    ['12.5', '|||'],
    ['call her at home', '|||'],
  ])('live at %s', (text, parts) => expect(Object.values(splitAddress(text)).join('|')).toBe(parts))
})

describe('past calls', () => {
  const parts = ['1', '2', '3'].map(part_no => ({ part_no }) as never)
  const read = async (rows: Cells, sheet = 'Runsheet') =>
    parseVisits(await tabs({ [sheet]: rows }), parts, normPart, check)
  const heads: Cells = [[], [], [], [], [], [...Array<null>(6), 10, 4, 6], [...Array<null>(6), '01', '2', 2, 'Total']]

  test('take two rows each: what was counted over what was filled', async () => {
    const book = await whole()
    const shelf = parseShelf(book, normPart)
    const visits = parseVisits(book, shelf.ok ? shelf.items : [], normPart, check)
    expect(visits).toMatchObject({ ok: true, columns: 2, odd: [], fixed: [] })
    expect(visits.ok && visits.visits.map(({ visit_date, items }) => [visit_date, items])).toEqual([
      ['2026-01-02', 9],
      ['2026-01-09', 4],
      ['2026-01-16', 7],
      ['2026-01-23', 3],
    ])
    expect(visits.ok && visits.visits[2]).toMatchObject({
      week_ending: '2026-01-16',
      lines: [{ part_no: '5068', par_at_visit: 10, counted: 3, suggested: 7, ordered: 5, sort: 0 }, { sort: 1 }],
    })
  })

  test('add up what stands in two columns, read figures kept as text, and name what is none', async () => {
    const week = serialOf('2026-01-09')
    expect(
      await read([
        ...heads,
        [null, week, null, null, null, null, 0, 3, 2, 99],
        [null, null, null, null, null, null, null, 1, null],
        [null, week, null, 1, 9, 26, 'x'],
        [null, null, null, null, null, null, '5'],
        [null, 'next week', null, 'soon', 12, 26, 4],
        [],
        // Nothing was put onto the shelf on this call, so its second row is missing.
        [null, null, null, 1, 16, 26, 4],
      ]),
    ).toMatchObject({
      visits: [
        {
          visit_date: '2026-01-09',
          week_ending: '2026-01-09',
          lines: [
            { part_no: '1', counted: 0, ordered: null, suggested: 10 },
            { part_no: '2', par_at_visit: 4, counted: 5, ordered: 1, suggested: -1 },
          ],
        },
        { visit_date: '2026-01-09', lines: [{ part_no: '1', counted: null, ordered: 5 }] },
        { visit_date: '2026-01-16', week_ending: null, lines: [{ counted: 4 }] },
      ],
      unread: ['Runsheet row 10: x'],
      odd: ['row 12 (next week soon 12 26)'],
    })
  })

  test('are found on older grids, too', async () => {
    const older = await read([[], [], [], [...Array<null>(6), '1', '2'], [null, null, null, 7, 9, 24, 5], []])
    expect(older).toMatchObject({ visits: [{ visit_date: '2024-07-09', lines: [{ par_at_visit: null, counted: 5 }] }] })
    const tab = await read([[null, null, null, null, null, '1', '2'], [null, null, 7, 9, 24, 5, 6], []])
    expect(tab).toMatchObject({ visits: [{ visit_date: '2024-07-09', lines: [{ counted: 5 }, { counted: 6 }] }] })
  })

  test('get a mistyped year right, and are left out where nobody can tell', async () => {
    const rows: Cells = [
      ...heads,
      [null, serialOf('2026-05-15'), null, 5, 12, 2035, 1],
      [],
      [null, null, null, 2, 30, 2026, 1],
      [],
    ]
    expect(await read(rows)).toMatchObject({
      visits: [{ visit_date: '2026-05-12' }],
      fixed: ['row 8: 05/12/2035 read as 05/12/2026, from its week ending'],
      odd: ['row 10 (02/30/2026)'],
    })
    expect(await read([...heads, [], [], ...rows.slice(9)])).toMatchObject({
      why: 'the grid has no completed visits (1 row with an impossible date: row 10 (02/30/2026))',
    })
    expect(await read([['1']])).toMatchObject({ why: 'none of this account’s products appear across the grid' })
  })
})

describe('a chain', () => {
  const tab = (address: string, manager: string | number): Cells => [
    ['Mgr', manager],
    ['Address', address],
    [null, null, null, null, null, '5068', '5070', '5072'],
    [null, null, 7, 9, 24, 5],
    [],
  ]
  const parts = ['5068', '5070', '5072'].map(part_no => ({ part_no, par: 1 }))

  test('is read as one workbook a store', async () => {
    const { Runsheet: _, ...common } = runsheetTabs({ parts })
    const setUp = [['Name of Store', null, 'Alder'], ...common['Set Up Sheet']!.slice(1)]
    const book = await tabs({
      ...common,
      'Set Up Sheet': setUp,
      'Elm #12': tab('200 Elm St Springfield, IL 62704', 'Ona'),
      West: tab('310 N Main', 0),
      'Product Sheet': tab('', ''),
    })
    const books = storeBooks(book, 'Chain 2026.xlsx', normPart)
    expect(books.map(({ over }) => over)).toEqual([
      {
        tab: 'Elm #12',
        name: 'Alder #12',
        card: {
          name: 'Alder #12',
          address: '200 Elm St',
          city: 'Springfield',
          state: 'IL',
          postal_code: '62704',
          parts_manager: 'Ona',
        },
      },
      { tab: 'West', name: 'Alder West', card: { name: 'Alder West', address: '310 N Main' } },
    ])
    const shelf = parseShelf(books[1]!.wb, normPart)
    expect(parseVisits(books[1]!.wb, shelf.ok ? shelf.items : [], normPart, check)).toMatchObject({
      visits: [{ visit_date: '2024-07-09', lines: [{ part_no: '5068', counted: 5 }] }],
    })
  })

  test('of one tab is a store like any other, and so is a workbook with a grid of its own', async () => {
    const { Runsheet: _, ...common } = runsheetTabs({ parts })
    const [{ wb, over } = {}, ...more] = storeBooks(await tabs({ ...common, Grid: tab('', '') }), 'x.xlsx', normPart)
    expect([wb!.SheetNames.at(-1), over, more.length]).toEqual(['Runsheet', null, 0])
    const book = await whole()
    expect(storeBooks(book, 'x.xlsx', normPart)).toEqual([{ wb: book, over: null }])
  })

  test.each([
    ['310 N Main Springfield, IL 62704', '310 N Main|Springfield|IL|62704'],
    ['310 N Main Twin Oaks, IL 62704', '310 N Main Twin|Oaks|IL|62704'],
    ['12 W Park Ave.  Twin Oaks il', '12 W Park Ave.|Twin Oaks|IL'],
    ['200 Elm St', '200 Elm St'],
  ])('has a store at %s', (text, parts) => expect(Object.values(storeAddress(text)).join('|')).toBe(parts))
})
