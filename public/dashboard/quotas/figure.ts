// What a week counts as, and who says so: each of its two figures is decided by itself.
import type { Row } from '../../data/index.ts'

export type StoredWeek = Row<'rn_sales_weeks'>
export type Kind = 'sales' | 'oem_sales'
export type Figures = Record<Kind, number | null>

/** By week ending: what was typed or brought in from a workbook, and what the application's own documents come to. */
export interface Known {
  stored: ReadonlyMap<string, StoredWeek>
  app: ReadonlyMap<string, Figures>
}

export interface Figure {
  value: number | null
  /** `covered`: the workbook has this week's sales in the one beside it. */
  from: 'typed' | 'workbook' | 'covered' | 'app' | null
}

const lastImported = ({ stored }: Known): string =>
  [...stored.values()].reduce(
    (last, { source, week_ending }) => (source === 'import' && week_ending > last ? week_ending : last),
    '',
  )

/**
 * A workbook speaks for every week up to its last entry, blanks included: it puts a fortnight's sales on the second week, and filling the first
 * from our own documents would count them twice.
 */
export function figure(week: string, kind: Kind, known: Known): Figure {
  const row = known.stored.get(week)
  const stored = row?.[kind] ?? null
  if (stored !== null) return { value: Number(stored), from: row!.source === 'import' ? 'workbook' : 'typed' }
  if (week <= lastImported(known)) return { value: null, from: 'covered' }
  const value = known.app.get(week)?.[kind] ?? null
  return { value, from: value === null ? null : 'app' }
}
