// Reads a territory's workbook of lent machines, which has an index, and a tab for each store. Nothing here needs a page.
import { figureIn, isBroken, isRemark, isTotal, rowsOf, toCents, writtenIn, type Cell } from '../session/index.ts'
import { cell, tabName, type Rows, type WorkBook } from './runsheet/cells.ts'

/** A lent machine. `placed_on`: the day on which it was lent to the store. */
export interface Machine {
  part_no: string
  serial_no: string | null
  placed_on: string | null
  cost: number | null
  /** A remark, if the tab has a date in place of a serial number; else null. */
  note: string | null
}

/** What a workbook of lent machines says on the tab of one store. */
export interface StoreTab {
  /** The store's name. */
  name: string
  /** The store's customer number; empty if the tab has none. */
  customer_no: string
  /** The name of the tab. */
  tab: string
  items: Machine[]
  /** What all machines of the store cost together. */
  sumCost: number
}

/** What was read from a workbook of lent machines. */
export interface EquipmentBook {
  /** What each store's tab says. */
  accounts: StoreTab[]
  /** What was not understood, where it is, and what was done instead. */
  notes: string[]
}

const isIndex = (tab: string) => tabName(tab) === 'index'

/** The number of the row with the heading "Equipment", below which the machines are listed; 0 if there is none. */
const headOf = (rows: Rows) => rows.findIndex((_, i) => /^equipment$/i.test(cell(rows, i + 1, 1))) + 1

export const isEquipmentBook = ({ SheetNames, Sheets }: WorkBook): boolean =>
  SheetNames.some(isIndex) && SheetNames.some(tab => !isIndex(tab) && headOf(rowsOf(Sheets[tab]!)) > 0)

/** The date behind a spreadsheet's count of days. Null if the cell holds no number, or if the year would be before 1990 or after 2100. */
export function fromSerialDate(days: Cell | undefined): string | null {
  if (typeof days !== 'number') return null
  const date = new Date((days - 25_569) * 86_400_000)
  const year = date.getUTCFullYear()
  return year >= 1990 && year <= 2100 ? date.toISOString().slice(0, 10) : null
}

/** Whether a text is a date such as 3/14/26, which the spreadsheet didn't take for one. */
const isDateText = (text: string) => /^\d{1,2}\/\d{1,2}\/\d{2,4}$/.test(text)

/** Reads the machines in a row. "(2) 937" means two machines with the part number 937, and the cost in that row is for both together. */
function machinesOn(rows: Rows, row: number, note: (words: string) => void): Machine[] {
  const part = cell(rows, row, 1)
  /** The cells with the serial numbers, the date and the cost. */
  const [, serials, placed, price] = rows[row - 1]!
  const [, countText = '1', part_no = part] = /^\(\s*(\d+)\s*\)\s*(.+)$/s.exec(part) ?? []
  /** How many machines the row stands for. */
  const count = Math.max(1, Number(countText))
  /** The day on which the machines were lent; null if it can't be read. */
  const date = fromSerialDate(placed)
  const serial = writtenIn(serials)
  /** Whether there is a date where the serial number belongs. */
  const isDated = serials instanceof Date || isDateText(serial)
  /** Whether the cell for the serial number has none that can be used. */
  const isNone = isDated || isBroken(serials) || isRemark(serial)
  if (isDated) note(`a date (${serial}) is in the serial column — kept as a note`)
  else if (serial && isNone) note(`serial "${serial}" not understood — left blank`)
  if (writtenIn(placed) && !date) note(`date "${writtenIn(placed)}" not understood — left blank`)
  /** The cost of all machines of the row together. */
  const cost = figureIn(price, written => {
    note(`cost "${written}" is not a number — left blank`)
    return null
  })
  const serialNumbers = isNone ? [] : serial.split('/').flatMap(serial => serial.trim() || [])
  return Array.from({ length: count }, (_, i) => ({
    part_no,
    serial_no: serialNumbers[i] ?? null,
    placed_on: date,
    cost: cost === null ? null : toCents(cost / count),
    note: isDated ? `sheet had "${serial}" in the serial column` : null,
  }))
}

function readTab(tab: string, rows: Rows, head: number, notes: string[]): StoreTab {
  /** The place of the row with the totals, counted from 0. The machines end above it. -1 if there is none. */
  const total = rows.findIndex((_, i) => i >= head && [1, 2, 3].some(column => isTotal(cell(rows, i + 1, column))))
  const items: Machine[] = []
  for (let row = head + 1; row <= (total < 0 ? rows.length : total); row++) {
    const note = (words: string) => void notes.push(`${tab} row ${row}: ${words}`)
    const [part = '', ...others] = rows[row - 1]!.map(writtenIn)
    const isMachine = !isRemark(part) || others.some(Boolean)
    if (isMachine && cell(rows, row, 1)) items.push(...machinesOn(rows, row, note))
    else if (part) note(`part "${part}" not understood — left out`)
  }
  return {
    name: cell(rows, 1, 1) || tab,
    customer_no: /customer\s*#\s*:?\s*([a-z\d-]+)/i.exec(cell(rows, 4, 1))?.[1] ?? '',
    tab,
    items,
    sumCost: toCents(items.reduce((all, { cost }) => all + (cost ?? 0), 0)),
  }
}

export function parseEquipmentBook({ SheetNames, Sheets }: WorkBook, say: (words: string) => void): EquipmentBook {
  const book: EquipmentBook = { accounts: [], notes: [] }
  const tabs = SheetNames.filter(tab => !isIndex(tab))
  for (const [i, tab] of tabs.entries()) {
    say(`Reading tab ${i + 1} of ${SheetNames.length}: ${tab}…`)
    const rows = rowsOf(Sheets[tab]!, column => column !== 2)
    const head = headOf(rows)
    if (head) book.accounts.push(readTab(tab, rows, head, book.notes))
    else book.notes.push(`${tab}: no Equipment header — skipped`)
  }
  return book
}
