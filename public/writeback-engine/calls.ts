// Reads the calls that a card, a store's workbook, holds, so that others can be compared with them, and finds the rows that are free for more.
import { rnVisitDateCheck } from '../session/index.ts'
import type { GridCall } from '../workbook-reader/runsheet/grid.ts'
import { cellAt, figure, isTyped, lastRowOf, type WorkSheet } from './book.ts'
import type { Grid } from './grid.ts'
import { colLet } from './places.ts'

/** The date of a call, and the last day of the week under which it is booked. */
interface Dated {
  visit_date: string
  week_ending: string | null
}

/** A call on a card, a store's workbook. */
export interface Call {
  /** The call's date. If it can't be read: the day on which its week ends, or else the date of the call before or after it. */
  iso: string
  /** The day on which the call's week ends; empty without one. */
  we: string
  /** How messages name the call: by its date on the card, or by its row if the date can't be read. */
  label: string
  /** For a call on the card whose date can't be read: whether it may be the call `visit`. */
  mayBe?: (visit: Dated) => boolean
}

/** The key of a call: "2026-09-25|9/24/26" for the week's last day and the date. */
const keyOf = (week: string, date: string) => {
  const [year, month, day] = date.split('-').map(Number)
  return `${week}|${month}/${day}/${year! % 100}`
}

/** The key by which calls are compared: the date, and the week under which the call is booked. */
export const callKey = ({ visit_date, week_ending }: Dated): string => keyOf(week_ending || visit_date, visit_date)

/** The key under which a card holds a call, if it does: the week may have been left out there. */
export const keyOnCard = (existing: Set<string>, call: Dated): string | undefined =>
  [callKey(call), keyOf('', call.visit_date)].find(key => existing.has(key))

/** The call with its year put right: in January people still write last year's. Calls may be booked ahead, so the check accepts any later day. */
export function withRightYear(call: GridCall): GridCall {
  const verdict = rnVisitDateCheck(call.date, call.week, '2064-12-31')
  return verdict ? { ...call, date: verdict.date, week: verdict.week_ending } : call
}

/** Whether somebody has typed figures into either row of a call. */
export const isWrittenOn = (sheet: WorkSheet, row: number, { headers }: Pick<Grid, 'headers'>): boolean =>
  headers.some(({ col }) =>
    [row, row + 1].some(each => {
      const cell = cellAt(sheet, each, col)
      return isTyped(cell) && figure(cell!.v) !== 0
    }),
  )

/** Notes a card's calls in `grid`. Where a date can't be read, the week or the calls before and after tell when it was. */
export function noteCalls(calls: GridCall[], sheet: WorkSheet, grid: Grid): void {
  const dayOf = ({ date, week }: GridCall) => date ?? week ?? ''
  /** `row`: the row of the counts. `fills`: that of the quantities put onto the shelf. `unread`: what is written in place of a date. */
  for (const [i, { row, fills, date, week, unread }] of calls.entries()) {
    const weekWords = week ? ` w/e ${week}` : ''
    if (date) {
      const key = keyOf(week ?? '', date)
      grid.existing.add(key)
      if (fills === row + 1) grid.rowsOf.set(key, [...(grid.rowsOf.get(key) ?? []), row])
      grid.calls.push({ iso: date, we: week ?? '', label: key.split('|')[1] + weekWords })
      continue
    }
    /** The day of the nearest call above this one that has any; empty if none has. */
    const before = calls.slice(0, i).map(dayOf).findLast(Boolean) ?? ''
    // After the last call with a date, one without a date counts only above the first free row: what somebody has typed further down is no call yet.
    const after = calls.slice(i).map(dayOf).find(Boolean) ?? (row < grid.freeRows[0]! ? '9999' : '')
    if (!(week ? unread || isWrittenOn(sheet, row, grid) : after)) continue
    grid.calls.push({
      iso: week ?? (before || after),
      we: week ?? '',
      label: `row ${row}, whose date can't be read${weekWords && `,${weekWords}`}`,
      mayBe: ({ visit_date, week_ending }) =>
        week ? week === (week_ending || visit_date) : visit_date > before && visit_date < after,
    })
  }
}

/**
 * The rows below the calls that are free for new ones. A call takes two rows, and this answers the upper one of each pair. In the runsheet template,
 * the lower one has formulas that wait for the counts.
 */
export function freeRows(calls: GridCall[], sheet: WorkSheet, grid: Grid, addsUp: (row: number) => boolean): number[] {
  /**
   * `headers`: columns that have a part. `slots`: columns that still wait for one. `heads`: the row of the part numbers. `dates`: the columns of the
   * calls' dates. `lastRow`: the row of the last call that has a date or a week.
   */
  const { headers, slots, heads, dates, lastRow } = grid
  const lastOnSheet = lastRowOf(sheet)
  const columns = [...new Set([...headers, ...slots].map(({ col }) => col))]
  const formulaAt = (row: number, column: number) => cellAt(sheet, row, column)?.f?.replaceAll('$', '') ?? ''
  /** Whether the row below has a formula that reads the count in this one. */
  const isSummed = (row: number) =>
    columns.some(col => new RegExp(`(?<![A-Z:!])${colLet(col)}${row}(?![\\d:])`).test(formulaAt(row + 1, col)))
  /** Whether the sheet has the runsheet template's formulas, which are there before anybody has typed the counts. */
  const isTemplate = Array.from({ length: lastOnSheet }, (_, i) => i + 1).some(row => row > heads && isSummed(row))
  /** Whether a row has no call yet, and can take one. */
  const isWaiting = (row: number) =>
    !addsUp(row) &&
    !Object.values(dates).some(column => isTyped(cellAt(sheet, row, column))) &&
    !isWrittenOn(sheet, row, grid) &&
    (isTemplate ? isSummed(row) : !columns.some(col => formulaAt(row, col) || formulaAt(row + 1, col)))
  /**
   * Whether the averages below the calls begin here: they have a formula in the column of weeks. A week may be a formula, too, but its result is a
   * day.
   */
  const isOver = (row: number) => {
    const { f, v } = cellAt(sheet, row, dates.week) ?? {}
    return row >= lastOnSheet || (!!f && v !== '' && !(Number(v) > 20_000))
  }
  const taken = new Set(calls.flatMap(({ row, fills }) => [row, fills]))
  const free: number[] = []
  for (let row = lastRow + 1; !isOver(row); row++) {
    if (taken.has(row) || taken.has(row + 1) || !isWaiting(row)) continue
    free.push(row)
    row++
  }
  return free
}
