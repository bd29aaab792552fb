// Makes a store's runsheet workbook with all its tabs, laid out like the standard template. `runsheetBook()` is a complete one, and a test gives only
// what it wants otherwise. The grid has formulas, spare columns and spare rows, as real workbooks have.
import { utils, write, type CellObject, type WorkSheet } from '@e965/xlsx'
import type { Cells } from './workbook.ts'

export interface BookCall {
  date: string
  week_ending?: string
  /** Counts by part number. What `filled` doesn't name is computed by the workbook's own formula. */
  counted: Record<string, number>
  filled?: Record<string, number>
}

interface BookPart {
  part_no: string
  par: number | null
  service?: string
  /** What an advisor gets for a unit. Without this and `tech`, the part has no row on the tab "Pricing". */
  advisor?: number
  tech?: number
  time?: number
  markup?: number
}

interface BookPerson {
  name: string
  account?: string
  address?: string
}

const friday = (date: string) => {
  const day = new Date(`${date}T12:00:00Z`)
  day.setUTCDate(day.getUTCDate() + ((12 - day.getUTCDay()) % 7))
  return day.toISOString().slice(0, 10)
}

/** A date as sheets store it. */
export const serialOf = (date: string): number => Date.parse(`${date}T00:00:00Z`) / 86_400_000 + 25_569

export const mainStreet = {
  /** Nobody has filled in the name, so the cell has the template's words. The store's name is in the name of the file. */
  name: 'Fill in the Info Sheet',
  account_no: '00412',
  price_list: 'NM QPA',
  address: '12 Main Street',
  city: 'Albuquerque',
  state: 'NM',
  zip: '87102',
  phone: '505 555 0142',
  terms: 'Net 30',
  manufacturer: 'Ford',
  group: 'Main Street Group',
  managers: [
    ['Nora Vale', 'nora@mainstreet.example'],
    ['Pete Ruiz', 'pete@mainstreet.example'],
  ],
  labor_rate: 150 as number | null,
  markup: 0.67 as number | null,
  parts: [
    { part_no: '5068', par: 10, service: 'Fuel system service', advisor: 8, tech: 4, time: 0.5 },
    { part_no: '5070', par: 4, service: 'Coolant service', advisor: 5, tech: 2.5, time: 0.8 },
  ] as BookPart[],
  calls: [
    { date: '2026-01-02', counted: { 5068: 4, 5070: 1 } },
    { date: '2026-01-09', counted: { 5068: 6, 5070: 4 } },
    { date: '2026-01-16', counted: { 5068: 3, 5070: 2 }, filled: { 5068: 5 } },
    { date: '2026-01-23', counted: { 5068: 7 } },
  ] as BookCall[],
  advisors: [{ name: 'Amy Lee', account: '4417203958', address: '9 Elm St, Albuquerque, NM 87104' }] as BookPerson[],
  technicians: [] as BookPerson[],
}
export type BookData = typeof mainStreet

/** Parts stand on the "Set Up Sheet" from this row on, and on the grid from column G: row 31 is read by column Z. */
const firstPart = 12
const slots = 24
const firstCall = 8
/** Pairs of rows that wait for calls. */
const spare = 20

const column = (slot: number) => utils.encode_col(6 + slot)
/** A cell that is formatted and empty, as in rows that wait to be filled. A row without any cell would not be in the file at all. */
const waiting: CellObject = { t: 'z', z: '0' }
const reckoned = (f: string, v: string | number): CellObject => ({ t: typeof v === 'number' ? 'n' : 's', v, f })

function setUp(given: BookData): Cells {
  const [[service = '', serviceMail = ''] = [], [parts = '', partsMail = ''] = []] = given.managers
  return [
    ['Set Up Sheet'],
    ['Address', given.address, null, null, given.city, null, null, given.phone],
    ['State', given.state, 'Manager', service, null, null, null, serviceMail],
    ['Zip', given.zip, 'Manager', parts, null, null, null, partsMail],
    ['Group', given.group, 'Accounting', 0, null, null, null, 0],
    ['Manufacturer', given.manufacturer, '# Advisors', given.advisors.length, null, null, '# Technicians', 0],
    ['Pay Method', given.terms],
    [],
    ['Labor Rate', null, given.labor_rate, given.markup],
    [null, null, null, null, null, null, 'Type card', given.price_list],
    [null, 'Part Numbers', 'Inventory Level', null, null, null, null, 'Service'],
    ...given.parts.map(({ part_no, par, service: label }) => [
      null,
      figureIn(part_no),
      par,
      null,
      null,
      null,
      null,
      label ?? null,
    ]),
    ...Array.from({ length: slots - given.parts.length }, () => [null, waiting]),
  ]
}

/** What a spreadsheet makes of a typed part number: a number, unless it begins with zeros. */
const figureIn = (text: string) => (/^[1-9]\d*$/.test(text) ? Number(text) : text)

const info = (given: BookData): Cells => [
  ['Info Sheet'],
  ['Account #', given.account_no],
  ['Name of Account', given.name],
  ['Address', given.address],
  ['City', given.city],
  ['Zip', given.zip],
  ['Phone', given.phone],
  ...given.managers.flatMap(([name = '', email = '']) => [
    ['Manager', name],
    ['Email', email],
  ]),
  ['# Advisors', 0],
  ['# Technicians', 0],
  ['Type card', given.price_list],
]

const pricing = (given: BookData): Cells => [
  [],
  [null, 'What each service pays'],
  ['Part #', 'Advisor Incentive', 'Tech Incentive', 'ALT Incentive', 'Additional Parts', 'Time', 'Parts Mark Up'],
  ...given.parts
    .filter(({ advisor, tech }) => advisor !== undefined || tech !== undefined)
    .map(({ part_no, advisor, tech, time, markup }) => [
      figureIn(part_no),
      advisor ?? null,
      tech ?? null,
      null,
      0,
      time ?? null,
      markup ?? null,
    ]),
  ['Totals'],
  [null, 'Name of Service', null, null, null, 'Recommended Times'],
]

const spiffs = ({ advisors, technicians }: BookData): Cells => [
  [],
  ['Address', 'Service Writer', 'Account Number'],
  ...advisors.map(({ name, account = null, address = null }) => [address, name, account]),
  [null, 'Total'],
  ['Address', 'Technician', 'Account Number'],
  ...technicians.map(({ name, account = null, address = null }) => [address, name, account]),
]

/** The grid: parts across, and two rows a call. */
function grid({ parts, calls }: BookData): Cells {
  const all = Array.from({ length: slots }, (_, slot) => ({ slot, part: parts[slot], row: firstPart + slot }))
  const rows: Cells = [
    [],
    [null, 'Runsheet'],
    [],
    [],
    [],
    [null, ...Array<null>(5), ...all.map(({ part, row }) => reckoned(`'Set Up Sheet'!$C${row}`, part?.par ?? 0))],
    [
      null,
      'Week Ending',
      null,
      'Month',
      'Day',
      'Year',
      ...all.map(({ part, row }) => reckoned(`'Set Up Sheet'!$B${row}`, part ? figureIn(part.part_no) : 0)),
    ],
  ]
  for (let i = 0; i < calls.length + spare; i++) {
    const call = calls[i]
    const row = firstCall + 2 * i
    const [year, month, day] = call?.date.split('-').map(Number) ?? []
    rows.push([
      null,
      call ? serialOf(call.week_ending ?? friday(call.date)) : waiting,
      null,
      ...(call ? [month!, day!, year! % 100] : [null, null, null]),
      ...all.map(({ part }) => call?.counted[part?.part_no ?? ''] ?? null),
    ])
    rows.push([
      ...Array<null>(6),
      ...all.map(({ slot, part }) => {
        const filled = call?.filled?.[part?.part_no ?? '']
        const counted = call?.counted[part?.part_no ?? '']
        const sum = `IF(${column(slot)}${row}="","",${column(slot)}$6-${column(slot)}${row})`
        return filled ?? reckoned(sum, counted === undefined ? '' : (part?.par ?? 0) - counted)
      }),
    ])
  }
  rows.push([null, reckoned(`COUNT(B${firstCall}:B${rows.length})`, calls.length), 'Calls'])
  return rows
}

function sheetOf(rows: Cells, cols?: WorkSheet['!cols']): WorkSheet {
  const sheet = utils.aoa_to_sheet(rows)
  if (cols) sheet['!cols'] = cols
  return sheet
}

/** The tabs as cells, for a test that puts something else into one. */
export const runsheetTabs = (given: Partial<BookData> = {}): Record<string, Cells> => {
  const data = { ...mainStreet, ...given }
  return {
    'Set Up Sheet': setUp(data),
    'Info Sheet': info(data),
    Runsheet: grid(data),
    Pricing: pricing(data),
    'Spiffs 2026': spiffs(data),
    'Product Sheet': [['5068', 'Fuel system cleaner']],
  }
}

/** Main Street Motors unless told otherwise: `runsheetBook({ name: 'Alder Ford', calls: [] })`. */
export function runsheetBook(given: Partial<BookData> = {}, changes: Record<string, Cells> = {}): Buffer {
  const book = utils.book_new()
  const { length } = given.parts ?? mainStreet.parts
  // Spare columns are as wide as the others, and hidden.
  const widths = Array.from({ length: 6 + slots }, (_, i) => ({ wch: 7, hidden: i >= 6 + length }))
  for (const [name, rows] of Object.entries({ ...runsheetTabs(given), ...changes }))
    utils.book_append_sheet(book, sheetOf(rows, name === 'Runsheet' ? widths : undefined), name)
  return Buffer.from(write(book, { type: 'buffer', bookType: 'xlsx', compression: true }) as Uint8Array)
}
