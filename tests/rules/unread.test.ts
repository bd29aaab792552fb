// Cells that hold something other than a plain number, against every import that there is.
import type { CellObject } from '@e965/xlsx'
import { describe, expect, test } from 'vitest'
import { readReport, tabOf as reportTab } from '../../public/accounts/incentives/report/read.ts'
import { readBook } from '../../public/dashboard/quotas/workbook/book.ts'
import { columnsToWrite, kitWords, membershipRows, productRows, unchangedKits } from '../../public/import/apply/rows.ts'
import { readTabs } from '../../public/import/workbook/read.ts'
import { tabsOf } from '../../public/import/workbook/tabs.ts'
import { gather } from '../../public/roster-import/paid.ts'
import { tabOf } from '../../public/roster-import/workbook/tabs.ts'
import { figureIn, openWorkbook, rowsOf, withCellTexts, withoutUnit, type Unit } from '../../public/session/index.ts'
import { fileReader } from '../../public/workbook-reader/file.ts'
import { RN_WRITEBACK } from '../../public/writeback-engine/index.ts'
import { runsheetTabs, serialOf } from '../pages/runsheet-book.ts'
import { workbook, type Cells } from '../pages/workbook.ts'
import { cardParts, zipped } from './writeback-card.ts'

/**
 * The cells go through a real file: they are written to the bytes of a workbook and opened again
 * by openWorkbook. So a test sees what the reader makes of a cell, and not the literal that was
 * put in.
 */
const opened = (tabs: Record<string, Cells>) => openWorkbook(new Blob([new Uint8Array(workbook(tabs))]), withCellTexts)

/** A formula that a program has saved without its result. */
const unanswered = { t: 'n', f: '11.45*1.1' } as CellObject
/**
 * In the file format an error is kept as a number, and 42 is the one for #N/A.
 */
const notThere: CellObject = { t: 'e', v: 42 }

/**
 * Cells that hold no plain number: the cell, how an import names it, and what it means on people's own sheets. The last is undefined if the cell
 * could mean two things.
 */
const broken: [Cells[0][0], string, number?][] = [
  [notThere, '#N/A'],
  [unanswered, 'a formula without its result'],
  ['1,234', '1,234'],
  ['3/4', '3/4'],
  ['n/a', 'n/a'],
  ['12,50', '12,50', 12.5],
  ['$9.10', '$9.10', 9.1],
  ['9.50 USD', '9.50 USD', 9.5],
  ['1.234,50', '1.234,50', 1234.5],
]
/** Somebody typed 5-12, or 12.5 in a country that writes dates so, and the spreadsheet has made a date of it. */
const madeDate: (typeof broken)[0] = [{ t: 'n', v: 46154, z: 'd-mmm' }, 'May 12, 2026']
const unclear = broken.filter(([, , meant]) => meant === undefined)

test('a number is read, a blank is nothing, and anything else is neither', () => {
  // figureIn hands whatever is neither number nor blank to its second argument and returns the
  // answer. Here that gives the text back, so true comes out as 'true' while a blank is null.
  const plain = [7, ' 4.25 ', '.5', '-3', null, undefined, '  ', true].map(cell => figureIn(cell, said => said))
  expect(plain).toEqual([7, 4.25, 0.5, -3, null, null, null, 'true'])
  // A missing third entry means that the text can't be read in that unit: 2 gal is 8 in quarts,
  // but $1 is no number of hours. As money 0,125 is 0.125 and 1 234 is 1234, while 3 4 and 1,23,4
  // stay unread.
  const worn: [Unit, string, number?][] = [
    ['money', '$1,250', 1250],
    ['money', '-$5', -5],
    ['money', '0,125', 0.125],
    ['money', '1 234', 1234],
    ['money', '3 4'],
    ['money', '1,23,4'],
    ['money', '10%'],
    ['money', '$-5-'],
    ['wage', '$150/hr.', 150],
    ['wage', '150 per hour', 150],
    ['hours', '30 min', 0.5],
    ['hours', '1.5 Hrs', 1.5],
    ['hours', '$1'],
    ['pieces', '12 ea.', 12],
    ['pieces', '1 case'],
    ['pieces', '$9.10'],
    ['quarts', '3 qts', 3],
    ['quarts', '2 gal', 8],
    ['gallons', '2 quarts', 0.5],
    ['gallons', '5W30'],
    ['share', '67%', 0.67],
    ['share', '5 %', 0.05],
    ['share', '5-'],
  ]
  const readings = worn.map(([unit, text]) => figureIn(withoutUnit(text, unit), () => undefined))
  expect(readings).toEqual(worn.map(([, , meant]) => meant))
})

test('an empty answer is an answer', async () => {
  // This formula has its result, an empty text, so it comes back as '' and not as null. The one in
  // unanswered has no v at all, and is reported.
  const { Sheets } = await opened({ A: [[{ t: 's', f: 'IF(1,"")', v: '' }, 1]] })
  expect(rowsOf(Sheets.A!)).toEqual([['', 1]])
})

// In the three tests of this group a figure has to be a plain number. Even $9.10, whose meaning is
// clear, is left out and named; the runsheets and the commission report further down do take it
// for 9.1.
describe.each([...broken, madeDate])('%j', (cell, named) => {
  test('in a price list leaves the price and the spiff that stand', async () => {
    const { SheetNames, Sheets } = await opened({
      A: [
        ['Item', 'Part #', 'Description', 'Advisor', 'Current'],
        ['115', '115', 'Cleaner', 2, cell],
        ['203', '203', 'Oil', cell, 4],
        ['310', '310', 'Wax', 1, null],
      ],
    })
    const sheets = SheetNames.map(name => ({ name, rows: rowsOf(Sheets[name]!, () => true) }))
    const parsed = readTabs(tabsOf(sheets, new Set(), [], 2026), {
      withPricing: true,
      priceFrom: '2026-09-25',
      catalogue: [],
    })
    expect(parsed.notes.unread).toEqual([`A row 2: ${named}`, `A row 3: ${named}`])
    const ids = new Map(['115', '203', '310'].map(part => [part, part]))
    const inForce = [...ids.keys()].map(product_id => ({
      price_list_id: 'a',
      product_id,
      effective_from: '2026-05-01',
      price: 9.5,
      price_source: 'manual',
      advisor_spiff: 1,
      tech_spiff: null,
      incentive: null,
    }))
    const { rows } = membershipRows(parsed, new Map([['A', 'a']]), ids, inForce, 'd')
    // In force are a price of 9.5 and a spiff of 1. An unread cell keeps its half of that, and the
    // good cell beside it is still taken: 115 stays at 9.5 and goes to 2, 203 goes to 4 and stays
    // at 1. The blank price of 310 is an answer, and clears the 9.5.
    expect(rows.map(row => [row.product_id, row.price, row.advisor_spiff])).toEqual([
      ['115', 9.5, 2],
      ['203', 4, 1],
      ['310', null, 1],
    ])
  })

  test('on a tracking workbook leaves the week that is stored', async () => {
    // Object.assign writes to the array by index, so the date lands in column A, the sales in H
    // and the other figure in P, with null in between.
    const week = (date: string, sales: Cells[0][0], oem: Cells[0][0]) =>
      Object.assign(Array<Cells[0][0]>(17).fill(null), { 0: serialOf(date), 7: sales, 15: oem })
    const heading = Object.assign(Array<Cells[0][0]>(17).fill(null), { 0: 'Date', 7: 'Weekly Sales' })
    const book = readBook(await opened({ A: [heading, week('2026-01-02', cell, 5), week('2026-01-09', 7, null)] }))!
    expect(book.unread).toEqual([`row 2: ${named}`])
    // undefined says that the cell couldn't be read, and null that it was blank. toStrictEqual is
    // needed for that: toEqual would also pass if sales were missing from the week.
    expect(book.weeks).toStrictEqual([
      { date: '2026-01-02', sales: undefined, oem_sales: 5 },
      { date: '2026-01-09', sales: 7, oem_sales: null },
    ])
  })

  test('among lent machines is no cost, and said', async () => {
    const read = fileReader({ products: [], weekEndsOn: 5, today: '2026-10-09' })
    // Three empty rows put the heading on row 5 and the machine on row 6, the row that the note
    // has to name.
    const tab = [['Alder Ford'], [], [], [], ['Equipment'], ['937', 'S1', serialOf('2026-01-02'), cell]]
    const file = new File([new Uint8Array(workbook({ Index: [['x']], Alder: tab }))], 'lent.xlsx')
    const { equipment } = await read(file, () => {})
    expect(equipment!.accounts[0]!.items).toMatchObject([{ part_no: '937', serial_no: 'S1', cost: null }])
    expect(equipment!.notes).toEqual([`Alder row 6: cost "${named}" is not a number — left blank`])
  })
})

// madeDate is left out, since the same cell goes into the Date column, where a day is just what
// belongs there.
test.each(broken)('%j is nobody’s payout account and no date at the bank', async (cell, named) => {
  const { SheetNames, Sheets } = await opened({
    Paid: [
      ['Name', 'Account #', 'Date', 'Amount'],
      ['Amy', cell, serialOf('2026-07-01'), 1],
      ['Bo', null, cell, 1],
    ],
  })
  const { people, others, unread } = gather(
    SheetNames.map(name => tabOf(name, rowsOf(Sheets[name]!))),
    '',
    2026,
  )
  // Amy stays among the people, without an account, and is named in others. Bo has no day that can
  // be read, so he is not among them and his cell is reported.
  expect([people.map(({ name, acct }) => [name, acct]), others, unread]).toEqual([
    [['Amy', null]],
    ['Amy'],
    [`Bo: ${named}`],
  ])
})

test('words that nobody can read empty nothing of the catalogue, and neither does a tab without their column', async () => {
  const { SheetNames, Sheets } = await opened({
    A: [
      ['Item', 'Part #', 'Description', 'Contains', 'Category'],
      ['115', notThere, 'Cleaner', null, unanswered],
      ['KT-1', 'K1', notThere, '203', 'Kits'],
      ['KT-2', 'K2', 'Kit', unanswered, 'Kits'],
      [notThere, 'B4', 'Lost'],
    ],
    B: [['Item'], ['KT-3']],
  })
  const sheets = SheetNames.map(name => ({ name, rows: rowsOf(Sheets[name]!, () => true) }))
  const parsed = readTabs(tabsOf(sheets, new Set(), [], 2026), { withPricing: false, priceFrom: '', catalogue: [] })
  // Two in the row of 115, one each in those of KT-1 and KT-2, and the item number of the last
  // row, which then belongs to no product.
  expect(parsed.notes.unread).toHaveLength(5)
  const onFile = ['115', 'KT-1', 'KT-2', 'KT-3'].map(part_no => ({
    id: part_no,
    part_no,
    part_short: part_no,
    description: 'On file',
    category: 'Fuel',
    contains_raw: '115',
    is_kit: part_no !== '115',
  }))
  const { rows } = productRows(parsed, columnsToWrite(parsed), onFile, 'd')
  // Each unread cell leaves what is on file: the short number and the category of 115, the
  // description of KT-1. Tab B has only the Item column, so for KT-3 the old values stand
  // throughout.
  expect(rows.map(row => [row.part_no, row.part_short, row.description, row.category])).toEqual([
    ['115', '115', 'Cleaner', 'Fuel'],
    ['KT-1', 'K1', 'On file', 'Kits'],
    ['KT-2', 'K2', 'Kit', 'Kits'],
    ['KT-3', 'KT-3', 'On file', 'Fuel'],
  ])
  const contents = { component_part_no: '115', qty: 1, position: 0, resolved_id: null }
  const kits = new Map(onFile.slice(1).map(({ id }) => [id, [contents]]))
  expect(kitWords(parsed, 'd', unchangedKits(parsed, onFile, kits))).toEqual([])
})

/** Runsheets are written by hand, so the meaning of a figure counts there, however it is written. */
describe.each([...broken, madeDate])('%j on a runsheet', (cell, named, meant) => {
  // Rows and columns are counted from 1, as the messages count rows. The row is copied before the
  // cell goes in, so a row array that is used elsewhere stays as it was. The row itself must
  // exist.
  const put = (rows: Cells, row: number, column: number, value: Cells[0][0]) => {
    rows[row - 1] = Object.assign([...rows[row - 1]!], { [column - 1]: value })
  }

  test('is what it means, or changes nothing and is named', async () => {
    const tabs = runsheetTabs()
    put(tabs['Pricing']!, 4, 2, cell)
    put(tabs['Set Up Sheet']!, 9, 3, cell)
    put(tabs['Runsheet']!, 8, 7, cell)
    const read = fileReader({ products: [], weekEndsOn: 5, today: '2026-10-09' })
    const { cards } = await read(new File([new Uint8Array(workbook(tabs))], 'Main Street Motors 2026.xlsx'), () => {})
    const [{ card, shelf, visits, unread }] = cards as [(typeof cards)[0]]
    if (!shelf.ok || !visits.ok) throw new Error('unread')
    // A count with a dollar sign can't be right.
    const counted = /[$U]/.test(named) ? undefined : meant
    // The order counts: it is that of the three figures compared below and of the messages in
    // unread. For $9.10 the first two are 9.1 and the count is undefined, so one message is
    // expected, Runsheet row 8: $9.10.
    const said = { 'Set Up Sheet row 9': meant, 'Pricing row 4': meant, 'Runsheet row 8': counted }
    expect([card.labor_rate, shelf.items[0]!.advisor_incentive, visits.visits[0]!.lines[0]!.counted]).toEqual(
      Object.values(said).map(figure => figure ?? null),
    )
    const lost = Object.entries(said).filter(([, figure]) => figure === undefined)
    expect(unread).toEqual(lost.map(([place]) => `${place}: ${named}`))
  })

  test('as a commission report has it, too', async () => {
    const rows = [[], ['', 'Alder', 'ADV', '7', 'Amy', 'Fuel', 2, 4, '5068', '', cell]]
    const { SheetNames, Sheets } = await opened({ HyperBI: [['Account'], ...rows.slice(1)] })
    const report = readReport(
      'july.xlsx',
      SheetNames.map(name => reportTab(name, Sheets[name]!)),
    )!
    // An amount without a clear meaning takes its whole line out of the report and is named; 12,50
    // gives a line of 12.5.
    expect([report.lines.map(({ amount }) => amount), report.unread]).toEqual(
      meant === undefined ? [[], [`row 2: ${named}`]] : [[meant], []],
    )
  })
})

test.each(unclear)(
  '%j for the month of a call on a card: no call of that week is written beside it',
  async (cell, named) => {
    // Each of these goes on inside the open tag of the cell, after its reference and style: a text
    // as an inline string, the formula without a result, and the error under its name.
    const written =
      typeof cell === 'string'
        ? `t="inlineStr"><is><t>${cell}</t></is></c>`
        : cell === unanswered
          ? '><f>MONTH(B14)</f></c>'
          : `t="e"><v>${named}</v></c>`
    const parts = cardParts()
    const sheet = 'xl/worksheets/sheet3.xml'
    // D14 holds the 1 for January in the last call on the card. If the pattern found nothing,
    // replace would change nothing, and the test would run on a date that can be read.
    parts.set(sheet, String(parts.get(sheet)).replace(/(<c r="D14"[^>]*)><v>1<\/v><\/c>/, `$1 ${written}`))
    const visit = { id: 'v', account_id: 'main', visit_date: '2026-01-23', week_ending: '2026-01-23' }
    const { lines, held, adds } = await RN_WRITEBACK.writeCard(
      bytes => openWorkbook(new Blob([bytes]), { cellFormula: true, sheetStubs: true }),
      zipped(parts),
      'Main Street Motors 2026.xlsx',
      {
        accts: [{ id: 'main', name: 'Main Street Motors' }],
        noOf: new Map(),
        near: 6,
        visits: [{ ...visit, lines: [{ part_no: '5068', counted: 5, ordered: 7 }] }],
      },
    )
    expect([held, adds]).toEqual([1, 0])
    expect(lines.join()).toContain("beside card row 14, whose date can't be read, w/e 2026-01-23")
  },
)
