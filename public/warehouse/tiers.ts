// The heading under which a finished load or delivery is folded away: its day if that is in this week, its week if it is at most 35 days old, and
// else its month.
import { rnIsoOf, rnMidday, rnPayWeek, rnToday } from '../session/index.ts'

/** A heading for rows that are folded away. Its `key` tells the day, week or month, as in “m:2026-10”. */
interface Tier {
  key: string
  label: string
}
/** A heading with its rows. */
export interface Tiered<T> extends Tier {
  rows: T[]
}

/** The day of a moment by the device's clock; null without a moment. */
export const localDay = (instant: string | null | undefined): string | null => {
  const at = new Date(instant || NaN)
  return Number.isNaN(at.getTime()) ? null : rnIsoOf(at)
}

const dateText = (day: string, options: Intl.DateTimeFormatOptions) =>
  rnMidday(day).toLocaleDateString('en-US', options)
const numericDate = { month: '2-digit', day: '2-digit', year: 'numeric' } as const
const daysSince = (day: string) => Math.round((rnMidday(rnToday()).getTime() - rnMidday(day).getTime()) / 86_400_000)

/** The heading under which the loads or deliveries of a day are folded away. */
export function tierOf(day: string): Tier {
  const week = rnPayWeek(day)
  if (week === rnPayWeek()) return { key: `d:${day}`, label: dateText(day, { weekday: 'short', ...numericDate }) }
  if (daysSince(day) <= 35) return { key: `w:${week}`, label: `Week ending ${dateText(week, numericDate)}` }
  return { key: `m:${day.slice(0, 7)}`, label: dateText(day, { month: 'long', year: 'numeric' }) }
}

/** Groups rows by day, week or month, the newest first. `dayOf`: the day by which a row is grouped; if it is null, the row's `doc_date` counts. */
export function grouped<T extends { doc_date: string }>(rows: T[], dayOf: (row: T) => string | null): Tiered<T>[] {
  const dated = rows.map(row => ({ row, day: dayOf(row) ?? row.doc_date })).sort((a, b) => b.day.localeCompare(a.day))
  const folds = new Map<string, Tiered<T>>()
  for (const { row, day } of dated) {
    const tier = tierOf(day)
    const fold = folds.get(tier.key) ?? { ...tier, rows: [] }
    folds.set(tier.key, fold)
    fold.rows.push(row)
  }
  return [...folds.values()]
}
