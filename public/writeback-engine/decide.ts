// Decides which calls a card, a store's workbook, still lacks, and where they go.
import type { WorkBook } from './book.ts'
import { colMap, type KeyOf } from './columns.ts'
import { keyOnCard, type Call } from './calls.ts'
import type { Grid } from './grid.ts'
import { isoToSerial } from './places.ts'
import { fillsOf, newColumns, plan, waitingOf, type NewColumn, type Plan, type PlannedRow, type Visit } from './plan.ts'

/** How calls and parts are compared with those on a card. */
export interface Rules {
  /** How many days after a call on the card another call may be, and still be taken for the same call with another date. 0 switches that off. */
  near: number
  /** Answers the number that the catalogue has for a part; nothing for a part that it lacks. */
  canon?: KeyOf | null
}

export interface Decision extends Plan {
  /** Calls that are left out, because they are of a year for which the store has another card. */
  callsElsewhere: Visit[]
  /** Calls that are not written, because the card has one that may be the same (`near`). */
  held: { v: Visit; beside: Call }[]
  /** Rows that are left out, because a filter hides them on the card: nobody would see what is written there. */
  hidden: PlannedRow[]
  /** Calls that are still open, with the parts whose figures are written once the call is complete. */
  waiting: { v: Visit; parts: string[] }[]
  /** The card's columns that had no part yet, and now get a new one. */
  added: NewColumn[]
  /** Whether the card has no free column left for a further new part. */
  isFull: boolean
}

const yearOf = ({ visit_date }: Visit) => Number(visit_date.slice(0, 4))

/**
 * Which years' calls belong on a card: around New Year a store has two cards. The file's name tells the year, or else the first call on the card. A
 * card that has gone on into another year takes later calls, too. Null where nobody can tell.
 */
export function yearsOf(
  named: number | null,
  calls: Call[],
  visits: Visit[],
  thisYear: number,
): ((year: number) => boolean) | null {
  const [firstCall, lastCall] = [calls[0], calls.at(-1)]
  const years = new Set(visits.map(yearOf))
  // A card without calls takes those of the year in its file's name. If the name has no year, the card takes all calls, but only if all are of this
  // year. Otherwise nobody can tell.
  if (!firstCall || !lastCall)
    return named === null && visits.some(v => yearOf(v) !== thisYear) ? null : year => year === (named ?? year)
  // The first call's week tells the year in which the card begins. Its date may be in the old year, if the week ends in the new one.
  const begun = Number((firstCall.we || firstCall.iso).slice(0, 4))
  const until = Number(lastCall.iso.slice(0, 4))
  // The year in the file's name counts only if it fits the calls. Otherwise it may be a number in the store's name.
  if (named !== null && named >= begun && named <= Math.max(until, ...years) + 1) return year => year === named
  /** Whether the card has gone on into another year. */
  const isLong = until > begun
  return year => year === begun || (isLong && year > begun)
}

/**
 * Works out what is to be written on a card, and what is left out. `isNeeded`: whether a cell has to keep its formula. `filtered`: the rows that a
 * filter hides.
 */
export function decide(
  { Sheets }: WorkBook,
  grid: Grid,
  visits: Visit[],
  isNeeded: (reference: string) => boolean,
  filtered: Set<number>,
  isItsYear: (year: number) => boolean,
  { near, canon }: Rules,
): Decision {
  const callsElsewhere = visits.filter(v => !keyOnCard(grid.existing, v) && !isItsYear(yearOf(v)))
  /** The calls that belong on this card. */
  const own = visits.filter(v => !callsElsewhere.includes(v))
  const held = own.flatMap(v => {
    const beside = keyOnCard(grid.existing, v) ? undefined : callNear(v, grid.calls, near)
    return beside ? [{ v, beside }] : []
  })
  const toWrite = own.filter(v => !held.some(each => each.v === v))
  /** Columns for parts that the card doesn't have yet. */
  const newOnes = newColumns(toWrite, grid, colMap(grid.headers, canon), canon)
  /** Finds the column of a part, also among the new ones. */
  const cols = colMap([...grid.headers, ...newOnes.map(({ col, name }) => ({ col, part: name }))], canon)
  const planned = plan({ cols, existing: grid.existing, free: grid.freeRows }, toWrite)
  const filled = fillsOf(planned, grid, cols, Sheets['Runsheet']!, isNeeded)
  const isHidden = ({ row }: PlannedRow) => filtered.has(row) || filtered.has(row + 1)
  const hidden = [...planned.adds, ...filled].filter(isHidden)
  const [adds, fills] = [planned.adds.filter(row => !isHidden(row)), filled.filter(row => !isHidden(row))]
  const waiting = [...adds, ...planned.skipped]
    .map(({ v }) => ({ v, parts: waitingOf(v, grid, cols, Sheets['Runsheet']!) }))
    .filter(({ parts }) => parts.length)
  const used = new Set([...adds, ...fills].flatMap(({ cells }) => cells.map(({ col }) => col)))
  const added = newOnes.filter(({ col }) => used.has(col))
  const isFull = newOnes.length === grid.slots.length
  return { ...planned, adds, fills, hidden, callsElsewhere, held, waiting, added, isFull }
}

/** The call on the card that `v` probably is: its date is the same, or up to `near` days earlier. */
const callNear = (v: Visit, calls: Call[], near: number): Call | undefined =>
  calls.find(({ iso, mayBe }) => {
    const days = isoToSerial(v.visit_date) - isoToSerial(iso)
    return near > 0 && (mayBe ? mayBe(v) : days >= 0 && days <= near)
  })
