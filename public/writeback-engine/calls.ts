// The calls that a card holds, as they are compared with others, and the rows that wait for more.
import { rnVisitDateCheck } from '../session/index.ts'
import type { GridCall } from '../workbook-reader/runsheet/grid.ts'
import { cellAt, figure, isTyped, lastRowOf, type WorkSheet } from './book.ts'
import type { Grid } from './grid.ts'
import { colLet } from './places.ts'

interface Dated {
  visit_date: string
  week_ending: string | null
}

export interface Call {
  iso: string
  we: string
  /** As the card shows it. */
  label: string
  /** Where its date can't be read: whether it may be this one. */
  mayBe?: (visit: Dated) => boolean
}

const keyOf = (week: string, date: string) => {
  const [year, month, day] = date.split('-').map(Number)
  return `${week}|${month}/${day}/${year! % 100}`
}

/** A call is a date and the week that it is booked under. */
export const callKey = ({ visit_date, week_ending }: Dated): string => keyOf(week_ending || visit_date, visit_date)

/** The key under which a card holds a call: whoever wrote it down may have left its week out. */
export const keyOnCard = (existing: Set<string>, call: Dated): string | undefined =>
  [callKey(call), keyOf('', call.visit_date)].find(key => existing.has(key))

/** In January people still write last year. Calls may be booked ahead, so that no day is too late. */
export function settled(call: GridCall): GridCall {
  const verdict = rnVisitDateCheck(call.date, call.week, '2064-12-31')
  return verdict ? { ...call, date: verdict.date, week: verdict.week_ending } : call
}

/** Somebody's own figures, in either row of a call. */
export const isWrittenOn = (sheet: WorkSheet, row: number, { headers }: Pick<Grid, 'headers'>): boolean =>
  headers.some(({ col }) =>
    [row, row + 1].some(each => {
      const cell = cellAt(sheet, each, col)
      return isTyped(cell) && figure(cell!.v) !== 0
    }),
  )

/** Of a call whose date can't be read its week or its neighbours tell when it was. */
export function takeCalls(calls: GridCall[], sheet: WorkSheet, grid: Grid): void {
  const dayOf = ({ date, week }: GridCall) => date ?? week ?? ''
  for (const [i, { row, fills, date, week, unread }] of calls.entries()) {
    const ending = week ? ` w/e ${week}` : ''
    if (date) {
      const key = keyOf(week ?? '', date)
      grid.existing.add(key)
      if (fills === row + 1) grid.rowsOf.set(key, [...(grid.rowsOf.get(key) ?? []), row])
      grid.calls.push({ iso: date, we: week ?? '', label: key.split('|')[1] + ending })
      continue
    }
    const before = calls.slice(0, i).map(dayOf).findLast(Boolean) ?? ''
    // What somebody typed further down than the next call would go is none yet.
    const after = calls.slice(i).map(dayOf).find(Boolean) ?? (row < grid.free[0]! ? '9999' : '')
    if (!(week ? unread || isWrittenOn(sheet, row, grid) : after)) continue
    grid.calls.push({
      iso: week ?? (before || after),
      we: week ?? '',
      label: `row ${row}, whose date can't be read${ending && `,${ending}`}`,
      mayBe: ({ visit_date, week_ending }) =>
        week ? week === (week_ending || visit_date) : visit_date > before && visit_date < after,
    })
  }
}

/** The pairs of rows below the calls that wait for one. In the template the lower one has sums that wait for the counts above. */
export function freeRows(calls: GridCall[], sheet: WorkSheet, grid: Grid, addsUp: (row: number) => boolean): number[] {
  const { headers, slots, heads, dates, lastRow } = grid
  const last = lastRowOf(sheet)
  const columns = [...new Set([...headers, ...slots].map(({ col }) => col))]
  const formulaAt = (row: number, column: number) => cellAt(sheet, row, column)?.f?.replaceAll('$', '') ?? ''
  const isSummed = (row: number) =>
    columns.some(col => new RegExp(`(?<![A-Z:!])${colLet(col)}${row}(?![\\d:])`).test(formulaAt(row + 1, col)))
  const isTemplate = Array.from({ length: last }, (_, i) => i + 1).some(row => row > heads && isSummed(row))
  const isWaiting = (row: number) =>
    !addsUp(row) &&
    !Object.values(dates).some(column => isTyped(cellAt(sheet, row, column))) &&
    !isWrittenOn(sheet, row, grid) &&
    (isTemplate ? isSummed(row) : !columns.some(col => formulaAt(row, col) || formulaAt(row + 1, col)))
  /** Below the calls stand averages. A week may be reckoned, too. */
  const isOver = (row: number) => {
    const { f, v } = cellAt(sheet, row, dates.week) ?? {}
    return row >= last || (!!f && v !== '' && !(Number(v) > 20_000))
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
