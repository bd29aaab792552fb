// What a week counts as, and who says so: each of its two figures is decided by itself.
import type { Row } from '../../data/index.ts'
import { rnIsWeekEnd, rnSnapWeekEnd } from '../../session/index.ts'

export type StoredWeek = Row<'rn_sales_weeks'>
export type Kind = 'sales' | 'oem_sales'
export type Figures = Record<Kind, number | null>

/** By week ending: what was typed or brought in from a workbook, and what the application's own documents come to. */
export interface Known {
  stored: ReadonlyMap<string, StoredWeek>
  app: ReadonlyMap<string, Figures>
}

interface Figure {
  value: number | null
  /** `covered`: the workbook has this week's sales in the one beside it. */
  from: 'typed' | 'workbook' | 'covered' | 'app' | null
}

const standing = ({ source, week_ending }: StoredWeek): number =>
  (source === 'typed' ? 2 : 0) + (rnIsWeekEnd(week_ending) ? 1 : 0)

/** By the week that ends nearest. Of two rows for one week, what was typed stands above a workbook's, and then the one of its very day. */
export const storedByWeek = (rows: StoredWeek[]): Map<string, StoredWeek> =>
  new Map(rows.toSorted((a, b) => standing(a) - standing(b)).map(row => [rnSnapWeekEnd(row.week_ending), row]))

/** A figure that was corrected is still the workbook's last entry, one that was taken out is none. */
const lastImported = ({ stored }: Known, kind: Kind): string =>
  [...stored].reduce((last, [week, row]) => {
    const isEntry = row.source === 'import' || (row.from_workbook && row[kind] !== null)
    return isEntry && week > last ? week : last
  }, '')

/**
 * A workbook speaks for every week up to its last entry, blanks included: it puts a fortnight's sales on the second week, and filling the first
 * from our own documents would count them twice.
 */
export function figure(week: string, kind: Kind, known: Known): Figure {
  const row = known.stored.get(week)
  const stored = row?.[kind] ?? null
  if (stored !== null) return { value: Number(stored), from: row!.source === 'import' ? 'workbook' : 'typed' }
  if (week <= lastImported(known, kind)) return { value: null, from: 'covered' }
  const value = known.app.get(week)?.[kind] ?? null
  return { value, from: value === null ? null : 'app' }
}
