// Plans which calls go onto which rows of a card, a store's workbook, and with which figures.
import { cellAt, figure, isBlank, isTyped, type WorkSheet } from './book.ts'
import { strip0, upc, type ColumnOf, type KeyOf } from './columns.ts'
import { keyOnCard } from './calls.ts'
import type { Grid, Slot } from './grid.ts'
import { colLet } from './places.ts'

/** One part on a call. */
export interface VisitLine {
  part_no: string
  counted: number | null
  /** How many units were put onto the shelf. */
  ordered: number | null
}

/** A call that was made in Fieldhand. */
export interface Visit {
  id: string
  account_id: string
  visit_date: string
  /** The last day of the week under which the call is booked. */
  week_ending: string | null
  lines: VisitLine[]
  /** Parts of which something is still to be delivered. Their figures are written once the call is complete. */
  waiting?: string[]
}

/** The figures of one part on a call, and the number of the column that they go into (`col`). */
interface PlannedCell {
  col: number
  part: string
  counted: number | null
  /** How many units were put onto the shelf. */
  ordered: number | null
}

/** A call, and the row of the card where its counts go. Its fills, the quantities that were put onto the shelf, go onto the next row. */
export interface PlannedRow {
  v: Visit
  row: number
  cells: PlannedCell[]
}

/** What is to be written on a card, and what can't be. */
export interface Plan {
  /** Calls that the card lacks. */
  adds: PlannedRow[]
  /** Calls that are on the card already. */
  skipped: { v: Visit; why: string }[]
  /** Calls that the card lacks and has no free row for. */
  noRoom: Visit[]
  /** The numbers of parts that have no column on the card. */
  missingParts: Set<string>
  /** Calls that are on the card, with figures that it lacks. */
  fills: PlannedRow[]
}

/** A free column that gets a part. `name`: the part's number in the heading. */
export interface NewColumn extends Slot {
  name: string
}

/** Adds a cell, or its figures to those of the same column: two lines of a call may be one part in two spellings, and both were on the shelf. */
function addCell(cells: PlannedCell[], cell: PlannedCell): void {
  const same = cells.find(({ col }) => col === cell.col)
  if (!same) return void cells.push(cell)
  for (const what of ['counted', 'ordered'] as const) {
    if (cell[what] !== null) same[what] = (same[what] ?? 0) + cell[what]
  }
}

/**
 * The figures of a line. If a part was counted and not ordered, 0 is written as the quantity that was put onto the shelf: for a blank, the card's own
 * formula would show another figure.
 */
function figuresOf({ counted, ordered }: VisitLine): Pick<PlannedCell, 'counted' | 'ordered'> {
  const count = figure(counted)
  return { counted: count, ordered: figure(ordered) ?? (count === null ? null : 0) }
}

/** What a card has: its columns, the keys of the calls on it, and the rows that are free for more. */
interface Room {
  cols: ColumnOf
  existing: Set<string>
  free: number[]
}

/** Finds a free row for each call that the card lacks, the oldest call first. */
export function plan({ cols, existing, free }: Room, visits: Visit[], keyOf: KeyOf = part => part): Plan {
  const planned: Plan = { adds: [], skipped: [], noRoom: [], missingParts: new Set(), fills: [] }
  const rows = [...free]
  const dateKey = ({ visit_date, week_ending }: Visit) => `${visit_date}${week_ending ?? ''}`
  for (const v of visits.toSorted((a, b) => (dateKey(a) < dateKey(b) ? -1 : Number(dateKey(a) > dateKey(b))))) {
    if (keyOnCard(existing, v)) {
      planned.skipped.push({ v, why: 'already on the card' })
      continue
    }
    const row = rows.shift()
    if (!row) {
      planned.noRoom.push(v)
      continue
    }
    const cells: PlannedCell[] = []
    for (const line of v.lines) {
      const part = line.part_no
      const col = cols(keyOf(part))
      if (col) addCell(cells, { col, part, ...figuresOf(line) })
      else planned.missingParts.add(part)
    }
    planned.adds.push({ v, row, cells })
  }
  return planned
}

/** The figures that the card still lacks of calls that are on it already. What somebody has written by hand is never changed. */
export function fillsOf(
  { skipped, missingParts }: Plan,
  { rowsOf, existing }: Grid,
  cols: ColumnOf,
  sheet: WorkSheet,
  isNeeded: (reference: string) => boolean,
): PlannedRow[] {
  /** The cells that get a figure from one of the calls. Two calls of the same day have the same row, and must not write into the same cell. */
  const taken = new Set<string>()
  return skipped.flatMap(({ v }): PlannedRow[] => {
    /** Where the card has this call: several rows if the store was called on twice that day. */
    const rows = rowsOf.get(keyOnCard(existing, v)!) ?? []
    const [row] = rows
    if (!row) return []
    const cells: PlannedCell[] = []
    for (const line of v.lines) {
      const part = line.part_no
      const { counted, ordered } = figuresOf(line)
      if (counted === null && !ordered) continue
      const col = cols(part)
      if (!col) {
        missingParts.add(part)
        continue
      }
      // Of a part that wasn't counted, only the quantity that was put onto the shelf could be written. If its cell has to keep its formula, the part
      // is left out. Otherwise every update of the card would announce a figure that is never written.
      if (counted === null && isNeeded(`${colLet(col)}${row + 1}`)) continue
      const isFilled = rows.some(each => isTyped(cellAt(sheet, each + 1, col)))
      const isCounted = rows.some(each => !isBlank(cellAt(sheet, each, col)))
      if (isCounted || (ordered && isFilled) || taken.has(`${row} ${col}`)) continue
      addCell(cells, { col, part, counted, ordered: isFilled ? null : ordered })
    }
    for (const { col } of cells) taken.add(`${row} ${col}`)
    return cells.length ? [{ v, row, cells }] : []
  })
}

/** The parts of a call that are still to be delivered, and of which the card has no figures yet. */
export function waitingOf(v: Visit, { rowsOf, existing }: Grid, cols: ColumnOf, sheet: WorkSheet): string[] {
  /** Where the card has this call; nowhere if it lacks the call. */
  const rows = rowsOf.get(keyOnCard(existing, v) ?? '') ?? []
  return (v.waiting ?? []).filter(part => {
    const col = cols(part)
    return !col || !rows.some(row => !isBlank(cellAt(sheet, row, col)) || isTyped(cellAt(sheet, row + 1, col)))
  })
}

/** Gives parts without a column the columns that still wait for a part, in the order in which the calls name the parts. */
export function newColumns(
  visits: Visit[],
  { headers, slots }: Pick<Grid, 'headers' | 'slots'>,
  cols: ColumnOf,
  canon?: KeyOf | null,
): NewColumn[] {
  /** The part numbers that the new columns get as their headings. */
  const names = new Set<string>()
  for (const { part_no, counted, ordered } of visits.flatMap(({ lines }) => lines)) {
    if ((figure(counted) || figure(ordered)) && !cols(part_no))
      names.add(nameOf(canon?.(part_no) || upc(part_no), canon))
  }
  // A new column never gets a heading that the card has already: the part's counts would then go into the new column, and not into the old one.
  for (const name of ['', ...headers.map(({ part }) => upc(part))]) names.delete(name)
  return [...names].slice(0, slots.length).map((name, i) => ({ ...slots[i]!, name }))
}

/** A part number as a heading: cards write it without leading zeros, unless that would be another product's. */
const nameOf = (key: string, canon?: KeyOf | null) =>
  /^\d+$/.test(key) && (!canon || canon(strip0(key)) === canon(key)) ? strip0(key) : key
