// A store's past calls, off the grid of the "Runsheet" tab.
import type { VisitDateVerdict } from '../../../session/index.ts'
import type { KeyOf, Unread, WorkBook } from './cells.ts'
import type { CardLine } from './shelf.ts'

export interface CardVisitLine {
  part_no: string
  par_at_visit: number | null
  counted: number | null
  ordered: number | null
  suggested: number | null
  sort: number
}

export interface CardVisit {
  visit_date: string
  week_ending: string | null
  lines: CardVisitLine[]
  /** How many pieces were filled. */
  items: number
}

export interface Visits {
  ok: true
  visits: CardVisit[]
  /** How many parts the grid has columns for. */
  columns: number
  /** Rows left out because nobody can tell their date, and rows whose mistyped year was put right. */
  odd: string[]
  fixed: string[]
}

/** Null when a call's date and week ending are believable: `rnVisitDateCheck`. */
export type DateCheck = (date: string | null, weekEnding: string | null) => VisitDateVerdict | null

/** `lines`: the shelf of the same workbook, or none when it could not be read. */
export function parseVisits(
  _book: WorkBook,
  _lines: CardLine[],
  _keyOf: KeyOf,
  _check: DateCheck,
): Visits | (Unread & { odd?: string[] }) {
  throw new Error('not built yet')
}
