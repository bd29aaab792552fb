// Which figure counts for a week, and where it comes from. Sales and OEM sales are decided separately.
import type { Row } from '../../data/index.ts'
import { rnIsWeekEnd, rnSnapWeekEnd } from '../../session/index.ts'

/** A territory's sales in one week, as somebody typed them or as they came from a workbook. */
export type StoredWeek = Row<'rn_sales_weeks'>
/** The two figures that a week has. `sales` are those without OEM goods. */
export type Kind = 'sales' | 'oem_sales'
/** A week's two figures; null where there is none. */
export type Figures = Record<Kind, number | null>

/** By week ending: what was typed or brought in from a workbook, and what the application's own documents come to. */
export interface KnownWeeks {
  stored: ReadonlyMap<string, StoredWeek>
  app: ReadonlyMap<string, Figures>
}

/** The figure that counts for a week. */
interface Figure {
  value: number | null
  /** `covered`: the workbook is blank for this week, because it has the sales in a later week. Null: there is no figure. */
  from: 'typed' | 'workbook' | 'covered' | 'app' | null
}

/** Of two rows for one week, the one with the higher number counts. */
const precedence = ({ source, week_ending }: StoredWeek): number =>
  (source === 'typed' ? 2 : 0) + (rnIsWeekEnd(week_ending) ? 1 : 0)

/**
 * The stored rows by week: each belongs to the week whose end is nearest to its date. Of two rows for one week, a typed one wins over an imported
 * one, and otherwise the one that is dated exactly on the week's end.
 */
export const storedByWeek = (rows: StoredWeek[]): Map<string, StoredWeek> =>
  new Map(rows.toSorted((a, b) => precedence(a) - precedence(b)).map(row => [rnSnapWeekEnd(row.week_ending), row]))

/** The last week that the workbook has an entry for. An entry that was corrected since still counts, one that was cleared doesn't. */
const lastImported = ({ stored }: KnownWeeks, kind: Kind): string =>
  [...stored].reduce((last, [week, row]) => {
    const isEntry = row.source === 'import' || (row.from_workbook && row[kind] !== null)
    return isEntry && week > last ? week : last
  }, '')

/**
 * The figure that counts for a week: the stored one, whether typed or from the workbook, or else what our own documents come to. But documents don't
 * count up to the last week that the workbook has an entry for: the sales of a blank week are in the next entry, and would count a second time.
 */
export function figure(week: string, kind: Kind, known: KnownWeeks): Figure {
  const row = known.stored.get(week)
  const stored = row?.[kind] ?? null
  if (stored !== null) return { value: Number(stored), from: row!.source === 'import' ? 'workbook' : 'typed' }
  if (week <= lastImported(known, kind)) return { value: null, from: 'covered' }
  const value = known.app.get(week)?.[kind] ?? null
  return { value, from: value === null ? null : 'app' }
}
