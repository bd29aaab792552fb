// Reads the tabs of the bank's workbook. The headings of a tab tell what it is for, and which of its columns are read.
import type { Cell } from '../../session/index.ts'
import { tidy } from './cells.ts'

/** The headings that name each field. A heading counts for the first field that lists it. */
const headings = {
  name: ['name', 'employee name', 'payee', 'payee name'],
  acct: ['account #', 'account', 'account number', 'acct #', 'acct', 'card #', 'card number'],
  date: ['date', 'pay date', 'paid', 'payment date', 'date paid'],
  amount: ['amount', 'paid amount', 'payment'],
  dealer: ['dealership shop', 'dealership', 'dealer', 'shop', 'store'],
  street: ['address 1', 'address', 'street', 'street address', 'address1'],
  city: ['city'],
  state: ['state', 'st'],
  zip: ['zip', 'zip code', 'postal code', 'zipcode'],
  email: ['personal email', 'email', 'e mail', 'email address'],
  phone: ['phone number', 'phone', 'cell', 'cell phone', 'mobile'],
  dob: ['dob', 'date of birth', 'birthday', 'birth date'],
}
type Field = keyof typeof headings
const fields = Object.keys(headings) as Field[]

/** A line of the bank's sheet: what it says under each heading that is read. */
export type Line = Partial<Record<Field, Cell>>

export interface Tab {
  name: string
  /** What the tab lists: payments, or how to reach people. Null if nothing on it is read. */
  kind: 'payments' | 'contact' | null
  /** The fields that are read from the tab, in the order of its columns. */
  fields: Field[]
  /** Headings of social security and tax numbers, whose columns are left unread. */
  skipped: string[]
  /** The rows below the headings. */
  lines: Line[]
}

/** A heading in the form in which headings are compared. */
const keyOf = (heading: Cell | undefined): string =>
  tidy(heading)
    .toLowerCase()
    .replace(/[^a-z0-9#]+/g, ' ')
    .trim()

/** Whether this is the heading of social security or tax numbers. */
const isSecret = (heading: Cell | undefined) => /\b(ssn|social|tin|tax|ein|itin)\b/.test(keyOf(heading))

/** In which column each field is, if this row has the headings. */
function columnsOf(row: Cell[]): Map<Field, number> {
  const columns = new Map<Field, number>()
  for (const [column, heading] of row.entries()) {
    const field = isSecret(heading) ? undefined : fields.find(one => headings[one].includes(keyOf(heading)))
    if (field && !columns.has(field)) columns.set(field, column)
  }
  return columns
}

/** Whether a row with these columns is the one with the headings. */
const isHeader = (columns: Map<Field, number>) => columns.has('name') && (columns.has('acct') || columns.has('dealer'))

function kindOf(columns: Map<Field, number>): Tab['kind'] {
  if (columns.has('date') && columns.has('amount')) return 'payments'
  return (['email', 'phone', 'dob', 'street'] as const).some(field => columns.has(field)) ? 'contact' : null
}

export function tabOf(name: string, rows: Cell[][]): Tab {
  const headerRow = rows.slice(0, 12).findIndex(row => isHeader(columnsOf(row)))
  const columns = columnsOf(rows[headerRow] ?? [])
  const kind = kindOf(columns)
  if (!kind) return { name, kind, fields: [], skipped: [], lines: [] }
  return {
    name,
    kind,
    // The page doesn't name the amounts among the fields: they only tell what the tab is for, and which payments have come back.
    fields: [...columns.keys()].filter(field => field !== 'amount'),
    skipped: rows[headerRow]!.filter(isSecret).map(tidy),
    lines: rows
      .slice(headerRow + 1)
      .map(row => Object.fromEntries([...columns].map(([field, column]) => [field, row[column] ?? null]))),
  }
}
